export { extensionOf, mimeFromExt } from '#shared/base'
export { areSameFiles, bytesUpTo, fileDigest, firstBytesOf, firstBytesOfSync, sha256 } from './bytes.ts'
export { type DamagedFile, damagedFile, lockedFile, onDamagedFile } from './damaged-files.ts'
export { decodeOutput } from './deps.ts'
export { pickEnv, pidAlive } from './environment.ts'
export { fileFailure, pathFailure, userMessage } from './file-failure.ts'
export { clearStaleLock, type LockFile, withFileLock } from './file-lock.ts'
export {
  isMissing,
  isNowhere,
  moveNew,
  moveNewSync,
  orMissing,
  readTextRetry,
  readTextRetrySync,
  readWithRetry,
  renameWithRetry,
  renameWithRetrySync,
  retry,
} from './file-retry.ts'
export { dataUrl, openPicture, readImageData } from './image.ts'
export { isThere } from './is-there.ts'
export {
  copyFileAtomic,
  readJsonSync,
  readWithBackup,
  readWithBackupSync,
  replaceText,
  replaceTextSync,
  sweepAtomicTemps,
  writeJsonAtomic,
  writeJsonAtomicSync,
  writeTextAtomic,
} from './json-file.ts'
export { atomicJsonFile, type JsonStore } from './json-store.ts'
export { markedComputing } from './marked-computing.ts'
export { withoutMultiplexer } from './multiplexers.ts'
export { hasLostName, namesIn } from './names-in.ts'
export { encodeFrame, NdjsonDecoder } from './ndjson.ts'
export { writeIfMissing, writeNewFile } from './new-file.ts'
export { isOwnClient } from './own-client.ts'
export { takeOwnName } from './own-name.ts'
export { leaveProgramUnit } from './own-unit.ts'
export { byLink, isInside, pathKey } from './path-keys.ts'
export { platform } from './platform.ts'
export { shellWord } from './posix.ts'
export { closeToOthers, PRIVATE_FILE, PRIVATE_FOLDER } from './private-folders.ts'
export { firstProcessFile, SPAWN_MARK } from './process-marks.ts'
export { descendants } from './process-tree.ts'
export { isShell, readStat } from './processes.ts'
export { socketTmpdir } from './socket-tmpdir.ts'
export { type Connection, connections, socketsOf } from './sockets.ts'
export { isThisMachine } from './this-machine.ts'
export type {
  ComputingProcess,
  Platform,
  ProcessRow,
  RunningProcess,
  ShellLaunch,
  ShimTarget,
  UsbmuxEndpoint,
} from './types.ts'
export { unzipProgram } from './unzip.ts'
export { gatheringFolders, isGathering, userFolder } from './user-folders.ts'
export { nameLooksLikeMeshVpn } from './vpn-names.ts'
export { createWinPlatform } from './windows.ts'
export { powerShellWord } from './windows-command.ts'
export { onAnsweringDisks, requireDisk, requireFolder } from './working-folder.ts'
