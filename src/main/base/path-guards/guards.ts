import { readlink, realpath } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { isNetworkPath } from '#shared/base'
import { isInside, isNowhere } from '#shared/platform'

export class PathGuardError extends Error {
  override readonly name = 'PathGuardError'
  readonly code: 'root-missing' | 'nul' | 'unc' | 'reserved' | 'outside' | 'empty'

  constructor(code: PathGuardError['code'], message: string) {
    super(message)
    this.code = code
  }
}

/** Devices on Windows, in whichever folder. Refused everywhere, so that a project behaves alike on every system. */
const RESERVED_NAMES = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\..*)?$/is
/** As many as the system itself follows; more means that they run in a circle. */
const MOST_LINKS = 40

export const outsideError = () => new PathGuardError('outside', 'путь (через ссылку) выходит за пределы папки')

function refuseNul(path: string): void {
  if (path.includes('\0')) throw new PathGuardError('nul', 'путь содержит NUL')
}

/** The absolute form of a path that a page sent; network (UNC) paths are refused: they would get our credentials. */
export function assertPlainPath(path: string): string {
  if (!path.trim()) throw new PathGuardError('empty', 'пустой путь')
  refuseNul(path)
  if (isNetworkPath(path)) throw new PathGuardError('unc', 'сетевые пути (UNC) не поддерживаются')
  return resolve(path)
}

/** The real path, also of what does not exist yet. A link to nothing is followed too: a write would follow it. */
export async function realpathDeepest(path: string, linksLeft = MOST_LINKS): Promise<string> {
  const real = await realpath(path).catch(() => undefined)
  if (real) return real
  if (dirname(path) === path) return path
  const folder = await realpathDeepest(dirname(path), linksLeft)
  const here = join(folder, basename(path))
  const link = linksLeft > 0 && (await readlink(here).catch(() => undefined))
  return link ? realpathDeepest(resolve(folder, link), linksLeft - 1) : here
}

export async function resolveRoot(root: string): Promise<string> {
  const named = root.trim()
  if (!named) throw new PathGuardError('root-missing', 'корень не задан')
  return realpath(named).catch((error) => {
    if (isNowhere(error)) throw new PathGuardError('root-missing', `папка не существует: ${named}`)
    // Some drives cannot tell real paths.
    return resolve(named)
  })
}

interface InsideOptions {
  allowRoot?: boolean
}

/** The real path of `rel`, relative to the root or absolute, which must lie inside the root after every link. */
export async function resolveInside(root: string, rel: string, { allowRoot }: InsideOptions = {}): Promise<string> {
  const top = await resolveRoot(root)
  refuseNul(rel)
  if (/^\s*[\\/]{2}/.test(rel)) throw new PathGuardError('unc', 'UNC-пути запрещены')
  const candidate = resolve(top, rel.trim().replaceAll('\\', sep))
  // The names in the root's own path are not tested, in whichever of its two forms it was written.
  const below = relative(isInside(root, candidate) ? root : top, candidate)
  const reserved = below.split(/[\\/]/).find((segment) => RESERVED_NAMES.test(segment))
  if (reserved) throw new PathGuardError('reserved', `зарезервированное имя: ${reserved}`)
  const real = await realpathDeepest(candidate)
  if (!isInside(top, real, allowRoot)) throw outsideError()
  return real
}

/** The first root that accepts wins; when none does, the last refusal is the error. */
export async function resolveInsideAny(roots: readonly string[], rel: string, options?: InsideOptions) {
  let refusal: unknown = new PathGuardError('outside', 'ни одна из разрешённых папок не подходит')
  for (const root of roots) {
    try {
      return await resolveInside(root, rel, options)
    } catch (error) {
      refusal = error
    }
  }
  throw refusal
}
