import { accessSync, constants } from 'node:fs'
import { tmpdir } from 'node:os'

/** The path of a Unix socket has at most 107 bytes, and the browser's own takes up to 46 of them below this folder. */
const MAX_BYTES = 60

/** The folder for temporary files, or "/tmp" when TMPDIR is missing, read-only or too long to hold a socket. */
export function socketTmpdir(): string {
  const folder = tmpdir()
  if (process.platform === 'win32') return folder
  try {
    accessSync(folder, constants.W_OK | constants.X_OK)
    return Buffer.byteLength(folder) <= MAX_BYTES ? folder : '/tmp'
  } catch {
    return '/tmp'
  }
}
