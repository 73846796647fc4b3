// A folder may hold the repositories of several services, as ~/dev does, and be one itself for what they share.
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { settingsInForce } from './own-settings.ts'
import { headOf } from './repository.ts'
import { gitLineOrEmpty, runGit } from './runner.ts'
import { submodulesOf } from './submodules.ts'
import { isOutputFolder } from './unasked.ts'

/** To read the whole history of a large repository takes seconds. */
const COMMITS_READ = 1000

const namesIn = async (folder: string) => {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const isPlace = (name: string) => !/^\.|-worktrees$/.test(name) && !isOutputFolder(name)
  return entries.filter((entry) => entry.isDirectory() && isPlace(entry.name)).map(({ name }) => name)
}

/** In worktrees and most submodules git has a file. */
const isClone = async (folder: string) => !!(await lstat(join(folder, '.git')).catch(() => undefined))?.isDirectory()

/** By their paths: those in the folder itself and in its folders. A project's submodules are part of it. */
export async function repositoriesIn(folder: string): Promise<string[]> {
  const found: string[] = []
  for (const name of await namesIn(folder)) {
    if (await isClone(join(folder, name))) found.push(name)
    else {
      for (const inner of await namesIn(join(folder, name))) {
        if (await isClone(join(folder, name, inner))) found.push(`${name}/${inner}`)
      }
    }
  }
  if (found.length === 0) return found
  const submodules = new Set((await submodulesOf(folder)).map(({ path }) => path))
  return found.filter((path) => !submodules.has(path))
}

/** Those in which the user makes commits: others have been cloned to be read or built. */
export async function ownRepositoriesIn(folder: string): Promise<string[]> {
  const own: string[] = []
  for (const path of await repositoriesIn(folder)) {
    const repo = join(folder, path)
    const address = (await settingsInForce(repo)).get('user.email')?.trim().toLowerCase()
    const log = ['log', '--no-show-signature', '--format=%ae', '-n', String(COMMITS_READ), '--']
    const authors = address ? await gitLineOrEmpty(repo, log) : ''
    if (address && authors.toLowerCase().split('\n').includes(address)) own.push(path)
  }
  return own
}

/** How many commits of a repository neither its servers have nor another clone of it. */
export async function commitsOnlyIn(repo: string, other: string): Promise<number> {
  const tips = ['--all', ...((await headOf(repo)) ? ['HEAD'] : [])]
  const unsent = await runGit(repo, ['rev-list', ...tips, '--not', '--remotes', '--'])
  if (!unsent) return 0
  const found = await runGit(other, ['cat-file', '--batch-check'], { input: unsent })
  return found.match(/ missing$/gm)?.length ?? 0
}
