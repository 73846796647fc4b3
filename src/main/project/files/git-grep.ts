import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { basename, join } from 'node:path'
import {
  eachRecord,
  GIT_ENV,
  GIT_SAFE_ARGS,
  type GitGuard,
  gitBin,
  gitLineOrEmpty,
  guardFor,
  TEXT_GREP,
} from '#main/base/git'
import { resolveInside } from '#main/base/path-guards'
import { words } from '#shared/base'

const TIME_LIMIT_MS = 20_000
/** Git has several files in memory at once. At a larger one it ends, and the search goes on without it. */
const MOST_MEMORY = { GIT_ALLOC_LIMIT: '512m' }
/** Room for the longest path and more text than a hit keeps; the rest of a minified line is dropped as it comes. */
const LONGEST_LINE = 8192

/** Whatever the user has configured, the output must have one form, and a folder outside a repository must fail. */
const SWITCHED_OFF = ['core.quotePath', 'grep.column', 'grep.fullName', 'grep.fallbackToNoIndex', 'submodule.recurse']
const GREP = [
  ...SWITCHED_OFF.flatMap((setting) => ['-c', `${setting}=false`]),
  ...TEXT_GREP,
  ...words('-z -n --untracked --no-color -i -F -e'),
]

export interface FoundLine {
  /** Relative to the folder searched. */
  name: string
  line: number
  text: string
}

/** Takes the whole lines from the front of git's output; answers what is left. */
function takeLines(output: string, found: FoundLine[]): string {
  const form = /([^\0]*)\0(\d+)\0([^\n]*)\n/y
  let taken = 0
  for (let match = form.exec(output); match; match = form.exec(output)) {
    found.push({ name: match[1]!, line: Number(match[2]), text: match[3]! })
    taken = form.lastIndex
  }
  return output.slice(taken, taken + LONGEST_LINE)
}

/** The repository around this folder ignores all that is in it, so git finds nothing here. */
async function isIgnored(folder: string): Promise<boolean> {
  // Named from the folder around it: a pattern may fit the top of a repository too, which is searched all the same.
  const name = join('..', basename(await realpath(folder)))
  return (await gitLineOrEmpty(folder, ['--no-literal-pathspecs', 'check-ignore', name])) !== ''
}

/** The repositories right below this one, relative to the folder: git's own search ends at them. */
async function repositoriesBelow(folder: string): Promise<Set<string>> {
  const found = new Set<string>()
  await eachRecord(folder, words('ls-files -z --stage --others --exclude-standard'), (record) => {
    const [, tracked, untracked] = /^160000 [^\t]*\t(.*)$|^(.*)\/$/s.exec(record) ?? []
    if (tracked) found.add(tracked)
    // A worktree has a file in place of that folder, and the same texts as its repository.
    else if (untracked && existsSync(join(folder, untracked, '.git', 'HEAD'))) found.add(untracked)
  })
  return found
}

/** Submodules and clones are parts of the project too. */
async function inOthers(folder: string, query: string, enough: number): Promise<FoundLine[] | undefined> {
  const found: FoundLine[] = []
  for (const name of await repositoriesBelow(folder)) {
    if (found.length >= enough) break
    const other = join(folder, name)
    // A stranger's may be a link to any folder of the user's.
    const isBelow = await resolveInside(folder, other, { allowRoot: false }).then(
      () => true,
      () => false,
    )
    if (!isBelow || !existsSync(join(other, '.git'))) continue
    const lines = await gitGrep(other, query, enough - found.length)
    if (!lines) return undefined
    found.push(...lines.map((line) => ({ ...line, name: join(name, line.name) })))
  }
  return found
}

/** Git is stopped as soon as it has found `enough` lines. Undefined when git cannot search here, for whatever reason. */
export async function gitGrep(folder: string, query: string, enough: number): Promise<FoundLine[] | undefined> {
  const search = (git: string, guard?: GitGuard) =>
    new Promise<FoundLine[] | undefined>((resolve, reject) => {
      const child = spawn(git, [...GIT_SAFE_ARGS, ...GREP, query, '--', '.'], {
        cwd: folder,
        env: { ...process.env, ...GIT_ENV, ...MOST_MEMORY, ...guard },
        stdio: ['ignore', 'pipe', 'ignore'],
        timeout: TIME_LIMIT_MS,
        windowsHide: true,
      })
      const found: FoundLine[] = []
      let rest = ''
      child.on('error', reject)
      child.stdout.setEncoding('utf8').on('data', (output: string) => {
        rest = takeLines(rest + output, found)
        if (found.length < enough) return
        child.stdout.destroy()
        child.kill()
      })
      // 1 means that nothing was found.
      child.on('close', (code) => resolve(found.length >= enough || code === 0 || code === 1 ? found : undefined))
    })

  try {
    const own = await search(gitBin(), await guardFor(folder))
    if (!own || own.length >= enough) return own
    const others = await inOthers(folder, query, enough - own.length)
    const found = others && [...own, ...others]
    return found?.length === 0 && (await isIgnored(folder)) ? undefined : found
  } catch {
    // The caller has a way without git.
    return undefined
  }
}
