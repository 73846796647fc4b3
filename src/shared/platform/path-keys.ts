import { join, relative, resolve, sep } from 'node:path'

/** Equal for two ways to write one path. */
export const pathKey = (path: string): string =>
  process.platform === 'win32' ? resolve(path).toLowerCase() : resolve(path)

/** By their texts alone: links are not followed. */
export function isInside(root: string, target: string, allowRoot = true): boolean {
  const [top, path] = [pathKey(root), pathKey(target)]
  return top === path ? allowRoot : path.startsWith(join(top, sep))
}

/** The path by way of the link, if it is in the folder to which that leads. */
export const byLink = (link: string, real: string, path: string): string =>
  isInside(real, path) ? join(link, relative(real, path)) : path
