// A `.git` file or link leads wherever it says. One from an archive, or one that was copied along with its folder, may lead
// into the repository of another project, which would then get the folder's files as its own.

import { readdir, realpath } from 'node:fs/promises'
import { basename, dirname, resolve } from 'node:path'
import { checkoutOf } from '#main/base/trust'
import { isInside, pathKey } from '#shared/platform'
import { commonDirOf, gitDirOf } from './repository.ts'
import { gitLineOrEmpty } from './runner.ts'

type Owner = 'folder' | 'another' | 'unknown'

const real = (path: string) => realpath(path).catch(() => resolve(path))
const isSame = (one: string, other: string) => pathKey(one) === pathKey(other)

/** `common` is the git folder that serves `top`. */
export async function ownerOf(folder: string, top: string, common: string): Promise<Owner> {
  const [asked, checkout] = (await Promise.all([folder, top].map(real))) as [string, string]
  // A repository may name any folder as its working tree.
  if (!isInside(checkout, asked)) return 'another'
  if (!isSame(checkout, asked) && !isSame(await commonDirOf(folder), common)) return 'another'
  if (isSame(common, resolve(checkout, '.git'))) return 'folder'

  const gitDir = await real(await gitDirOf(top))
  if (!isSame(gitDir, common)) {
    if (!isSame(dirname(dirname(gitDir)), common)) return 'another'
    const named = await checkoutOf(gitDir).catch(() => undefined)
    if (!named) return 'unknown' // moved by hand, perhaps
    return isSame(named, checkout) ? 'folder' : 'another'
  }
  const named = await gitLineOrEmpty(top, ['config', '--get', 'core.worktree'])
  if (named) return isSame(await real(resolve(gitDir, named)), checkout) ? 'folder' : 'another'
  // `git init --separate-git-dir` leaves no word about the folder.
  const isOfProject = basename(gitDir) === '.git' && (await readdir(dirname(gitDir))).length > 1
  return isOfProject ? 'another' : 'unknown'
}

export const ofAnother = (common: string) => `репозиторий ${common} принадлежит другой папке`

/** Throws when the folder leads into the repository of another one. */
export async function requireOwnRepository(folder: string, top: string, common: string): Promise<void> {
  if ((await ownerOf(folder, top, common)) === 'another') throw new Error(`Ничего не записано: ${ofAnother(common)}.`)
}
