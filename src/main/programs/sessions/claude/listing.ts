import { existsSync, type Stats, stat } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { worktreesDirsOf } from '#main/base/git'
import { sharedRuns } from '#shared/base'
import { noteUnreadable } from '#shared/programs/canon'
import { known, NO_TITLE } from '../fields.ts'
import { comparablePath } from '../paths.ts'
import { lastActivity, latestFirst, mapLimit, readRange, readTailText } from '../scan.ts'
import type { SessionRef } from '../types.ts'
import { isSessionName, projectKey, projectsDir } from './project-key.ts'
import { type ClaudeHead, type ClaudeNames, parseClaudeHead, tailTitles } from './titles.ts'
import { claudeTranscriptPath, locateClaudeSession } from './transcript-index.ts'

const SCAN_CONCURRENCY = 32
const HEAD_BYTES = 16_384
export const HEAD_BYTES_MAX = 65_536
const TAIL_BYTES = 32_768
const TRANSCRIPT = /\.jsonl$/i

/** Over thousands of files it takes a third of the time that the one of `fs/promises` does. */
const statOf = promisify(stat)

interface Scan {
  mtime: number
  size: number
  head: ClaudeHead
  /** the latest that a tail has shown */
  names: ClaudeNames
  activity: number
}

const scans = new Map<string, Scan>()
/** Where a listing last found a session, by store and id. */
const seen = new Map<string, string>()
const shared = sharedRuns<SessionRef[]>()

const hasPrompt = ({ title, queued }: ClaudeHead): boolean => Boolean(title ?? queued)

async function readHead(path: string, size: number): Promise<ClaudeHead> {
  const read = async (bytes: number) => parseClaudeHead(await readRange(path, 0, Math.min(size, bytes)))
  const head = await read(HEAD_BYTES)
  return hasPrompt(head) || size <= HEAD_BYTES ? head : read(HEAD_BYTES_MAX)
}

async function scanFile(path: string, { size, mtimeMs: mtime }: Stats): Promise<Scan> {
  const before = scans.get(path)
  if (before?.size === size && before.mtime === mtime) return before
  const sameHead = before && before.size >= HEAD_BYTES && size >= before.size && hasPrompt(before.head)
  const head = sameHead ? before.head : await readHead(path, size)
  const tail = (await readTailText(path, size, TAIL_BYTES)).text
  // A tail of long records may not reach back to the names.
  const names = { ...before?.names, ...known(tailTitles(tail)) }
  const scan = { mtime, size, head, names, activity: lastActivity(tail) ?? mtime }
  scans.set(path, scan)
  return scan
}

function ranInTemp(key: string, cwd = ''): boolean {
  const temp = tmpdir().toLowerCase()
  const isBelow = (name: string, root: string, separator: string) => (name + separator).startsWith(root + separator)
  const slashed = (path: string) => path.replaceAll('\\', '/')
  return isBelow(key.toLowerCase(), projectKey(temp), '-') || isBelow(slashed(cwd.toLowerCase()), slashed(temp), '/')
}

function refOf(path: string, { head, names, mtime, size, activity }: Scan): SessionRef {
  const { entrypoint, firstType, cwd, gitBranch } = head
  const prompt = head.title ?? head.queued
  const named = { ...head, ...names }
  const title = named.customTitle ?? named.agentName ?? named.aiTitle ?? prompt ?? NO_TITLE
  const headless = entrypoint?.startsWith('sdk') || (firstType === 'queue-operation' && entrypoint !== 'cli')
  return known<SessionRef>({
    provider: 'claude',
    sessionId: basename(path).replace(TRANSCRIPT, ''),
    path,
    title,
    mtime,
    size,
    cwd,
    gitBranch,
    activity,
    preview: prompt === title ? undefined : prompt,
    background: headless || ranInTemp(basename(dirname(path)), cwd) || undefined,
  })
}

export async function transcriptsIn(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(() => [])
  return names.filter((name) => TRANSCRIPT.test(name)).map((name) => join(folder, name))
}

/**
 * Folders whose names differ only in other characters than ASCII letters and digits share one project folder, such as all
 * of five Russian letters. A session that began in another one is left out, unless that is gone: then this may be it, moved.
 */
export async function ranElsewhere(
  { path = '', cwd: began }: Pick<SessionRef, 'path' | 'cwd'>,
  cwd: string,
): Promise<boolean> {
  if (!began || projectKey(began) !== basename(dirname(path))) return false
  const place = comparablePath(began)
  const isInWorktree = worktreesDirsOf(cwd).some((folder) => place.startsWith(`${comparablePath(folder)}/`))
  if (place === comparablePath(cwd) || isInWorktree) return false
  return statOf(began).then(
    (folder) => folder.isDirectory(),
    () => false,
  )
}

/** The project folders of a working folder and of its worktrees; without one, all. */
async function keysFor(projects: string, cwd?: string): Promise<string[]> {
  const entries = await readdir(projects, { withFileTypes: true }).catch(() => [])
  const keys = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
  if (cwd === undefined) return keys
  const own = projectKey(cwd || '.')
  // Ours, and those that Claude Code makes itself.
  const worktrees = cwd ? [...worktreesDirsOf(cwd), join(cwd, '.claude', 'worktrees')] : []
  const starts = worktrees.map((folder) => `${projectKey(folder)}-`.toLowerCase())
  return [own, ...keys.filter((key) => starts.some((start) => key.toLowerCase().startsWith(start)))]
}

async function list(projects: string, cwd?: string): Promise<SessionRef[]> {
  const keys = await keysFor(projects, cwd)
  const paths = await mapLimit(keys, SCAN_CONCURRENCY, (key) => transcriptsIn(join(projects, key)))
  const refs: SessionRef[] = []
  const unreadable: string[] = []
  await mapLimit(paths.flat(), SCAN_CONCURRENCY, async (path) => {
    const file = await statOf(path).catch(() => undefined)
    if (!file?.isFile() || file.size === 0) return void scans.delete(path)
    try {
      refs.push(refOf(path, await scanFile(path, file)))
    } catch {
      unreadable.push(path)
    }
  })
  noteUnreadable('claude', unreadable.length, unreadable[0])
  for (const { sessionId, path = '' } of refs) seen.set(`${projects}|${sessionId}`, path)
  const foreign = cwd ? await mapLimit(refs, SCAN_CONCURRENCY, (ref) => ranElsewhere(ref, cwd)) : []
  return refs.filter((_, at) => !foreign[at]).sort(latestFirst)
}

/** Reads only the two ends of the transcripts that have changed. */
export function listClaudeEntries(home: string, { cwd, all }: { cwd: string; all?: boolean }): Promise<SessionRef[]> {
  const projects = projectsDir(home)
  return shared(`${projects}|${all ? '*' : cwd}`, () => list(projects, all ? undefined : cwd))
}

/** Finds a transcript without reading any; `shallow` does not search the other projects' folders. */
export async function locateTranscript(
  home: string,
  cwd: string,
  sessionId: string,
  { shallow = false } = {},
): Promise<string | undefined> {
  const id = sessionId.trim()
  if (!isSessionName(id)) return undefined
  const listed = seen.get(`${projectsDir(home)}|${id}`)
  // Another project's folder may have an older copy of it.
  const near = claudeTranscriptPath(home, cwd, id) ?? (listed && existsSync(listed) ? listed : undefined)
  return near || shallow ? near : (await locateClaudeSession(id, { home, cwd })).path
}

/** The file of a session that was last known at `path`. */
export const transcriptOf = async (home: string, sessionId: string, path?: string): Promise<string | undefined> =>
  path && existsSync(path) ? path : locateTranscript(home, '', sessionId)
