// A folder may hold the repositories of several services, as ~/dev does, and be one itself for what they share.
import { lstat, opendir } from 'node:fs/promises'
import { join } from 'node:path'
import { trackedIn } from './index-file.ts'
import { settingsInForce } from './own-settings.ts'
import { gitDirOf, headOf } from './repository.ts'
import { gitLineOrEmpty, runGit } from './runner.ts'
import { submodulesOf } from './submodules.ts'
import { isOutputFolder } from './unasked.ts'

/** To read the whole history of a large repository takes seconds. */
const COMMITS_READ = 1000

/** A folder with more holds data. To look into each of its folders would hold up each start of an agent. */
const MOST_ENTRIES = 500

const isPlace = (name: string) => !/^\.|-worktrees$/.test(name) && !isOutputFolder(name)

async function foldersIn(folder: string): Promise<string[]> {
  const names: string[] = []
  let entries = 0
  try {
    for await (const entry of await opendir(folder)) {
      if (++entries > MOST_ENTRIES) return []
      if (entry.isDirectory() && isPlace(entry.name)) names.push(entry.name)
    }
  } catch {
    return [] // not readable for us
  }
  return names.sort()
}

/** In worktrees and most submodules git has a file. */
const isClone = async (folder: string) => !!(await lstat(join(folder, '.git')).catch(() => undefined))?.isDirectory()

/** By their paths: those in the folder itself and in its folders. A project's submodules are part of it. */
export async function repositoriesIn(folder: string): Promise<string[]> {
  const inside = async (name: string) => {
    if (await isClone(join(folder, name))) return [name]
    const paths = (await foldersIn(join(folder, name))).map((inner) => `${name}/${inner}`)
    const areClones = await Promise.all(paths.map((path) => isClone(join(folder, path))))
    return paths.filter((_, at) => areClones[at])
  }
  const found = (await Promise.all((await foldersIn(folder)).map(inside))).flat()
  if (found.length === 0) return found
  const submodules = new Set((await submodulesOf(folder)).map(({ path }) => path))
  return found.filter((path) => !submodules.has(path))
}

/** Others have been cloned to be read or built. */
async function hasOwnCommits(repo: string): Promise<boolean> {
  const address = (await settingsInForce(repo)).get('user.email')?.trim().toLowerCase()
  if (!address) return false
  const log = ['log', '--no-show-signature', '--format=%ae', '-n', String(COMMITS_READ), '--']
  return (await gitLineOrEmpty(repo, log)).toLowerCase().split('\n').includes(address)
}

/**
 * Some of the repositories for which the user has this one: he makes commits in several, and they hold more files than it does. Else
 * it is a project of its own, in which lie its wiki, say, and what its tests have made. Empty then.
 */
export async function servicesIn(folder: string): Promise<string[]> {
  const paths = await repositoriesIn(folder)
  if (paths.length < 2) return []
  const sizes = await Promise.all(paths.map((path) => trackedIn(join(folder, path, '.git'))))
  let more = await trackedIn(await gitDirOf(folder))
  if (sizes.reduce((one, other) => one + other) <= more) return []
  const own: string[] = []
  for (const [at, path] of paths.entries()) {
    if (!(await hasOwnCommits(join(folder, path)))) continue
    own.push(path)
    more -= sizes[at]!
    if (own.length > 1 && more < 0) return own
  }
  return []
}

/** How many commits of a repository neither its servers have nor another clone of it. */
export async function commitsOnlyIn(repo: string, other: string): Promise<number> {
  const tips = ['--all', ...((await headOf(repo)) ? ['HEAD'] : [])]
  const unsent = await runGit(repo, ['rev-list', ...tips, '--not', '--remotes', '--'])
  if (!unsent) return 0
  // The user may have removed it.
  if (!(await isClone(other))) return unsent.trim().split('\n').length
  const found = await runGit(other, ['cat-file', '--batch-check'], { input: unsent })
  return found.match(/ missing$/gm)?.length ?? 0
}
