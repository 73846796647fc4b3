export { extensionOf, IMAGE_EXTS, isDocPath, isNetworkPath, LOOPBACK, mimeFromExt, normalizeUrl } from '#shared/paths'
export { pickEnv, pidAlive } from './environment.ts'
export { withFileLock } from './file-lock.ts'
export { readTextRetry, readTextRetrySync, renameWithRetry, renameWithRetrySync } from './file-retry.ts'
export { type ImageAnswer, readImageData } from './image.ts'
export {
  copyFileAtomic,
  type Normalizer,
  type ReadResult,
  readJsonSync,
  readWithBackup,
  readWithBackupSync,
  sweepAtomicTemps,
  type WriteOptions,
  writeJsonAtomic,
  writeJsonAtomicSync,
} from './json-file.ts'
export { atomicJsonFile, type JsonStore, type JsonStoreOptions } from './json-store.ts'
export { encodeFrame, NdjsonDecoder } from './ndjson.ts'
export { platform } from './platform.ts'
export { createMacPlatform } from './posix.ts'
export type {
  Environment,
  LaunchPlan,
  LocateOptions,
  Platform,
  PlatformDeps,
  ProcessRow,
  RunOptions,
  ShellLaunch,
  ShimTarget,
  UsbmuxEndpoint,
} from './types.ts'
export { nameLooksLikeMeshVpn } from './vpn-names.ts'
export { createWinPlatform } from './windows.ts'
