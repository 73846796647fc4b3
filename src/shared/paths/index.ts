export { DOC_EXT, isDocPath, isNetworkPath, LOOPBACK, normalizeUrl } from './paths.ts'
export { extensionOf, IMAGE_EXTS, mimeFromExt } from './pictures.ts'
