import { realpath } from 'node:fs/promises'
import { isAbsolute, relative, resolve, sep } from 'node:path'
import { isNetworkPath } from '#shared/paths'

/** The absolute form of a path that a page sent; network (UNC) paths are refused: they would get our credentials. */
export function assertPlainPath(value: unknown): string {
  const path = typeof value === 'string' ? value.trim() : ''
  if (!path) throw new Error('пустой путь')
  if (path.includes('\0')) throw new Error('недопустимый символ в пути')
  if (isNetworkPath(path)) throw new Error('сетевые пути (UNC) не поддерживаются')
  return resolve(path)
}

/** The real folder below the root, or the root itself; links that lead out of it are refused. */
export async function insideRoot(root: string, folder: string): Promise<string> {
  const base = await realpath(root)
  const target = await realpath(resolve(base, assertPlainPath(folder)))
  const way = relative(base, target)
  if (way.split(sep)[0] === '..' || isAbsolute(way)) throw new Error('путь вне папки проекта')
  return target
}
