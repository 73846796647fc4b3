import { realpath } from 'node:fs/promises'
import { resolve } from 'node:path'
import { readOptional } from '#main/base/platform'
import { isTrusted } from '#main/base/trust'
import { isInside } from '#shared/platform'
import { outsideError, realpathDeepest } from './guards.ts'

/**
 * Where a file or folder really lies that the application keeps in a project. A link may lead out of the project, as some users
 * have it. A stranger's could lead to any file of theirs, so it is refused until they trust the folder.
 */
export async function projectFile(root: string, path: string): Promise<string> {
  const real = await realpathDeepest(resolve(root, path))
  if (!isInside(await realpath(root).catch(() => root), real) && !(await isTrusted(root))) throw outsideError()
  return real
}

/** The text of such a file; nothing when there is none. */
export const projectText = async (root: string, path: string): Promise<string | undefined> =>
  readOptional(await projectFile(root, path))
