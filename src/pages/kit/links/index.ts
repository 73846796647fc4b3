export {
  isBrowserViewable,
  isImagePath,
  isMediaPath,
  pathToFileUrl,
  pathToSource,
  type ViewerKind,
  viewerKind,
} from './files.ts'
export { openFolder } from './open-folder.ts'
export { findLinkSpans, type LinkSpan, type PathReading, pathAlts } from './spans.ts'
export { splitLineSuffix, trimTrailing } from './trim.ts'
