export {
  folderKey,
  isDocPath,
  isNetworkPath,
  LOCAL_FILE_MOST_BYTES,
  LOCAL_FILES,
  LOOPBACK,
  normalizeUrl,
  QUEUE_SERVICE,
  sameFolder,
} from './paths.ts'
export { extensionOf, IMAGE_EXTS, mimeFromExt } from './pictures.ts'
