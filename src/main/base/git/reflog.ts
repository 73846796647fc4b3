import { lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isThere } from '#shared/platform'
import { commonDirOf, gitDirOf, tableIn, tipOf } from './repository.ts'
import { gitLineOrEmpty } from './runner.ts'

/** A place where a reference has stood. */
export interface LoggedPlace {
  commit: string
  /** where it stood before, if git's own files tell */
  from?: string
  /** in seconds */
  at: number
  /** what git has noted about the way there, such as "checkout: moving from main to other" */
  said: string
}

/** Git itself reads a longer log without holding up the keys. */
const MOST_BYTES = 1024 * 1024
const IN_FILE =
  /^(?<from>[0-9a-f]{40,64}) (?!0+ )(?<commit>[0-9a-f]{40,64}) [^>]*> (?<at>\d+) [-+]\d{4}\t?(?<said>.*)$/s
const AS_TOLD = /^(?<commit>[0-9a-f]{40,64}) \S*@\{(?<at>\d+)\} ?(?<said>.*)$/s

/** Nothing where only git can tell. */
async function logFile(repo: string, reference: string): Promise<string | undefined> {
  const common = await commonDirOf(repo)
  if (await isThere(tableIn(common))) return undefined
  // Each worktree has a HEAD of its own.
  const file = join(reference === 'HEAD' ? await gitDirOf(repo) : common, 'logs', reference)
  const entry = await lstat(file)
  return entry.isFile() && entry.size <= MOST_BYTES ? readFile(file, 'utf8') : undefined
}

/**
 * Where `HEAD` or a reference, given by its full name, has stood, as far as git remembers: the latest place first. A release
 * asks several times, and each answer of git is a process.
 */
export async function reflogOf(repo: string, reference: string): Promise<LoggedPlace[]> {
  const text = await logFile(repo, reference).catch(() => undefined)
  const log = ['log', '--walk-reflogs', '--no-show-signature', '--date=unix', '--format=%H %gd %gs', reference, '--']
  const [form, lines] =
    text === undefined
      ? [AS_TOLD, (await gitLineOrEmpty(repo, log)).split('\n')]
      : // What follows the last line end git is just writing.
        [IN_FILE, text.split('\n').slice(0, -1).reverse()]
  return lines.flatMap((line) => {
    const { from, commit, at, said = '' } = form.exec(line)?.groups ?? {}
    return commit ? [{ ...(from && { from }), commit, at: Number(at), said }] : []
  })
}

/** The user has given the branch another name, such as main for master. */
export const wasRenamed = async (repo: string, branch: string, name: string): Promise<boolean> =>
  (await reflogOf(repo, `refs/heads/${name}`)).some(({ said }) =>
    said.startsWith(`Branch: renamed refs/heads/${branch} to `),
  )

/** The older places of a branch hardly ever matter. */
const MOST_PLACES = 1000

/** Every commit at which the branch stands or once stood, as far as git remembers; the present one first. */
export async function placesOf(repo: string, branch: string): Promise<string[]> {
  const [now, earlier] = await Promise.all([tipOf(repo, branch), reflogOf(repo, `refs/heads/${branch}`)])
  return [now, ...earlier.slice(0, MOST_PLACES).map(({ commit }) => commit)].filter(Boolean)
}

/** How a folder comes to stand at a commit that nobody has made there. */
const FOUND = /^(?:$|(?:branch|checkout|reset|[^:]+ \((?:start|finish)\)): |[^:]+: fast-forward(?:$| \())/i

/** Whether the commit was made there, and not only found, as on another branch. */
export const isMade = ({ said }: LoggedPlace): boolean => !FOUND.test(said)
