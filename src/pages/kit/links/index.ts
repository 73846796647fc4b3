export {
  fileKey,
  isBrowserViewable,
  isImagePath,
  isMediaPath,
  pathToFileUrl,
  viewerKind,
} from './files.ts'
export { openFolder } from './open-folder.ts'
export { findLinkSpans, type LinkSpan } from './spans.ts'
export { splitLineSuffix, trimTrailing, withDecoded } from './trim.ts'
