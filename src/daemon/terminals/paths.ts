import { createHash } from 'node:crypto'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** The system takes no longer path for a Unix socket: 103 bytes on macOS, 107 on Linux. */
const MAX_SOCKET_PATH = 103

export interface DaemonPaths {
  root: string
  /** where clients learn the endpoint and its key */
  info: string
  log: string
  /** the Unix socket, or the named pipe of Windows */
  pipe: string
}

/** All processes that share a data folder agree on one daemon; two folders have two. */
export function daemonPaths(
  dataDir = process.env.YELTO_DATA_DIR ?? '',
  home = homedir(),
  system: NodeJS.Platform = process.platform,
): DaemonPaths {
  const override = dataDir.trim() && resolve(dataDir.trim())
  const root = override || join(home, '.yeltocode')
  const suffix = createHash('sha1')
    .update(override || home)
    .digest('hex')
    .slice(0, 10)
  return {
    root,
    info: join(root, 'ptyd.json'),
    log: join(root, 'ptyd.log'),
    pipe: system === 'win32' ? `\\\\.\\pipe\\yeltocode-ptyd-${suffix}` : socketPath(root, suffix),
  }
}

function socketPath(root: string, suffix: string): string {
  const path = join(root, 'ptyd.sock')
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH) return path
  return join('/tmp', `yeltocode-${process.getuid?.()}`, `${suffix}.sock`)
}
