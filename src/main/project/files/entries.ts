import type { BigIntStats } from 'node:fs'
import { lstat, mkdir, rename, rmdir, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { assertPlainPath } from '#main/base/path-guards'
import { fileFailure } from '#shared/platform'
import type { FsStatResult } from '#shared/project/files'

export async function fsStat(path: string): Promise<FsStatResult> {
  try {
    const plain = assertPlainPath(path)
    const facts = await lstat(plain)
    const common = { exists: true, mtime: facts.mtimeMs }
    if (facts.isDirectory()) return { ...common, kind: 'dir' }
    if (!facts.isSymbolicLink()) return { ...common, kind: 'file', size: facts.size }
    const target = await stat(plain).catch(() => undefined)
    return { ...common, kind: 'symlink', ...(target && { targetMtime: target.mtimeMs }) }
  } catch {
    // What cannot be looked at is not there for the caller.
    return { exists: false }
  }
}

function refuse(cause: unknown): never {
  throw new Error(fileFailure(cause), { cause })
}

/** `isNew`: fails when it is there already, so that of two who want it one gets it. */
export async function fsMkdir(path: string, isNew = false): Promise<void> {
  await mkdir(assertPlainPath(path), { recursive: !isNew }).catch(refuse)
}

/** The system itself refuses to remove a folder that has something in it. */
export async function fsRemoveEmpty(path: string): Promise<void> {
  await rmdir(assertPlainPath(path)).catch(() => {})
}

const identity = (path: string): Promise<BigIntStats | undefined> =>
  lstat(path, { bigint: true }).catch(() => undefined)

export async function fsRename(from: string, to: string): Promise<void> {
  const [source, target] = [assertPlainPath(from), assertPlainPath(to)]
  if (source === target) return
  const [moved, taken] = await Promise.all([identity(source), identity(target)])
  // Where names ignore case, "README.md" finds the very file "readme.md".
  const itself = source.toLowerCase() === target.toLowerCase() && moved?.ino === taken?.ino
  if (taken && !itself) throw new Error('такое имя уже занято')
  await mkdir(dirname(target), { recursive: true }).catch(refuse)
  await rename(source, target).catch(refuse)
}

export type Trash = (path: string) => Promise<void>

export async function fsDelete(path: string, trash: Trash): Promise<void> {
  await trash(assertPlainPath(path)).catch((cause) => {
    throw new Error('Не удалось переместить файл в корзину. Файл не удалён.', { cause })
  })
}
