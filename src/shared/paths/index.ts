export { isDocPath, isNetworkPath, LOCAL_FILES, LOOPBACK, normalizeUrl } from './paths.ts'
export { extensionOf, IMAGE_EXTS, mimeFromExt } from './pictures.ts'
