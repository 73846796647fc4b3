export {
  fileKey,
  isBrowserViewable,
  isImagePath,
  isMediaPath,
  isPagePath,
  pathToFileUrl,
  viewerKind,
} from './files.ts'
export { openFileOutside, openFolder } from './open-outside.ts'
export { findLinkSpans, type LinkSpan } from './spans.ts'
export { type PlaceInFile, splitLineSuffix, trimTrailing, withDecoded } from './trim.ts'
