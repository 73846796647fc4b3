export {
  isDocPath,
  isNetworkPath,
  LOCAL_FILE_MOST_BYTES,
  LOCAL_FILES,
  LOOPBACK,
  normalizeUrl,
  QUEUE_SERVICE,
} from './paths.ts'
export { extensionOf, IMAGE_EXTS, mimeFromExt } from './pictures.ts'
