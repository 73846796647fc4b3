import { constants } from 'node:fs'
import { type FileHandle, mkdir, open } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { commonDirOf, requireOwnRepository, topLevelOf } from '#main/base/git'
import { holdInside, projectFile, projectText } from '#main/base/path-guards'
import { serialQueues } from '#shared/base'

/** What the application itself writes into project folders; it never counts as work. */
const SERVICE_FILES = ['.mcp.json', '.mcp.json.yelto-*']
const CHANGE = constants.O_RDWR | constants.O_CREAT | constants.O_NOFOLLOW | constants.O_NONBLOCK
const APPEND = CHANGE | constants.O_APPEND

/** Or an exception from one. */
const isOfPath = (line: string) => /^!?\//.test(line)

/** By repository. Lines that come while stale ones are looked for would be lost. */
const turns = serialQueues()

/** Opens the file that serves a repository's main folder and all its worktrees. */
async function withExcludeFile(
  repo: string,
  flags: number,
  use: (file: FileHandle, text: string) => Promise<void>,
): Promise<void> {
  const common = await commonDirOf(repo)
  await requireOwnRepository(repo, await topLevelOf(repo), common)
  const path = await projectFile(common, 'info/exclude')
  const folder = dirname(path)
  await mkdir(folder, { recursive: true })
  const change = () =>
    holdInside(folder, folder, 'folder', async (_, at) => {
      const file = await open(join(at, basename(path)), flags)
      try {
        await use(file, await file.readFile('utf8'))
      } finally {
        await file.close()
      }
    })
  await turns.run(path, change)
}

/**
 * Adds the lines that are missing, below their heading: what is taken out again is looked for there. An empty line ends them,
 * since the user and his editor add their own at the end of the file. `fitting` tells which of them the project may have.
 */
export async function excludeFromGit(
  repo: string,
  lines: readonly string[],
  heading?: string,
  fitting = async (missing: readonly string[]) => missing,
): Promise<void> {
  if (lines.length === 0) return
  await withExcludeFile(repo, APPEND, async (file, text) => {
    const there = text.replace(/\r?\n$/, '').split(/\r?\n/)
    const present = new Set(there)
    const missing = await fitting(lines.filter((line) => !present.has(line) && !present.has(`/${line}`)))
    // Older versions wrote no empty line.
    const isOpen = heading !== undefined && there.findLast((line) => !isOfPath(line)) === heading
    if (missing.length === 0 && !isOpen) return
    const above = heading && !isOpen ? [...(there.at(-1) ? [''] : []), heading] : []
    const added = [...above, ...missing, ...(heading ? [''] : [])]
    await file.appendFile(`${text && !text.endsWith('\n') ? '\n' : ''}${added.join('\n')}\n`)
  })
}

/** For each line whether it is such a heading, or one of those below it. */
function belongTo(heading: string, lines: readonly string[]): boolean[] {
  let isBelow = false
  return lines.map((line) => (isBelow = line === heading || (isBelow && isOfPath(line))))
}

export async function linesBelow(repo: string, heading: string): Promise<string[]> {
  const lines = (await projectText(await commonDirOf(repo), 'info/exclude'))?.split('\n') ?? []
  const isOurs = belongTo(heading, lines)
  return lines.filter((line, at) => isOurs[at] && line !== heading)
}

/** Takes out the lines below a heading that `isStale` names, and the heading with the last of them. */
export async function includeInGit(
  repo: string,
  heading: string,
  isStale: (line: string) => Promise<boolean>,
): Promise<void> {
  await withExcludeFile(repo, CHANGE, async (file, text) => {
    const lines = text.split('\n')
    const isOurs = belongTo(heading, lines)
    const kept: string[] = []
    for (const [at, line] of lines.entries()) {
      if (!isOurs[at] || line === heading || !(await isStale(line))) kept.push(line)
    }
    const isBare = (at: number) => kept[at] === heading && !isOfPath(kept[at + 1] ?? '')
    const used = kept.filter((line, at) => !isBare(at) && !(line === '' && isBare(at - 1)))
    if (used.length === lines.length) return
    const left = Buffer.from(used.join('\n'))
    // Over the old text: once that is gone, a full disk may have no room for the new one.
    await file.write(left, 0, left.length, 0)
    await file.truncate(left.length)
  })
}

/** Never rejects: without these lines git only offers more than it should. */
export const excludeServiceFiles = (repo: string): Promise<void> => excludeFromGit(repo, SERVICE_FILES).catch(() => {})
