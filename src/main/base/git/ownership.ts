// A `.git` file or link leads wherever it says. One from an archive, or one that was copied along with its folder, may lead
// into the repository of another project, which would then get the folder's files as its own.

import { readdir, realpath } from 'node:fs/promises'
import { basename, dirname, resolve } from 'node:path'
import { checkoutOf, isTrusted } from '#main/base/trust'
import { isInside, pathKey } from '#shared/platform'
import { distrust, leavesOutHooks, type Obstacle, riskyForAgents, riskyForCommits } from './guard.ts'
import { commonDirOf, topLevelOf } from './repository.ts'
import { gitLine, gitLineOrEmpty } from './runner.ts'

type Owner = 'folder' | 'another' | 'unknown'

const real = (path: string) => realpath(path).catch(() => resolve(path))
const isSame = (one: string, other: string) => pathKey(one) === pathKey(other)

/** `common` is the git folder that serves `top`. */
async function ownerOf(folder: string, top: string, common: string): Promise<Owner> {
  const [asked, checkout] = (await Promise.all([folder, top].map(real))) as [string, string]
  // A repository may name any folder as its working tree.
  if (!isInside(checkout, asked)) return 'another'
  if (!isSame(checkout, asked) && !isSame(await commonDirOf(folder), common)) return 'another'
  if (isSame(common, resolve(checkout, '.git'))) return 'folder'

  const gitDir = await real(await gitLine(top, ['rev-parse', '--absolute-git-dir']))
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

const ofAnother = (common: string) => `репозиторий ${common} принадлежит другой папке`

/** Throws when the folder leads into the repository of another one. */
export async function requireOwnRepository(folder: string, top: string, common: string): Promise<void> {
  if ((await ownerOf(folder, top, common)) === 'another') throw new Error(`Ничего не записано: ${ofAnother(common)}.`)
}

export async function obstacleTo(folder: string): Promise<Obstacle | undefined> {
  const top = await topLevelOf(folder)
  const common = await commonDirOf(top)
  const owner = await ownerOf(folder, top, common)
  if (owner === 'another') return { reason: ofAnother(common) }
  if (owner === 'unknown' && process.env.YELTO_GIT_TRUST_LOCAL !== '1' && !(await isTrusted(folder))) {
    const reason = `репозиторий ${common} не называет эту папку своей: сначала подтвердите доверие к ней`
    return { reason, toTrust: '.git' }
  }
  return distrust(top)
}

/** What the application does in a repository by itself. */
export type OwnStep = 'copy' | 'commit'

/** What of a folder's repository waits for the user's trust, for an agent that works there and for these steps. */
export async function gitToTrust(folder: string, steps: readonly OwnStep[] = []): Promise<string[]> {
  // Where the repository can't be read, the step itself tells why.
  const orNothing = () => undefined
  const risky = await riskyForAgents(folder)
  const found = risky.length > 0 ? ['.git/config'] : []
  if (steps.includes('copy')) {
    const obstacle = await obstacleTo(folder).catch(orNothing)
    if (obstacle?.toTrust) found.push(obstacle.toTrust)
  }
  if (steps.includes('commit')) {
    if ((await riskyForCommits(folder).catch(orNothing))?.length) found.push('.git/config')
    if (await leavesOutHooks(folder).catch(orNothing)) found.push('хуки Git (проверки при коммите)')
  }
  return [...new Set(found)]
}
