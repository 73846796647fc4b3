import { platform } from '#shared/platform'

/** One spelling for all those that name the same folder. */
export function comparablePath(path: string): string {
  const plain = path.replace(/[\\/]+/g, '/').replace(/\/+$/, '')
  return platform.isWindows ? plain.toLowerCase() : plain
}
