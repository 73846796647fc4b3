import { stat } from 'node:fs/promises'
import { sep } from 'node:path'
import { worktreesDirsOf } from '#main/base/git'
import { sharedRuns } from '#shared/base'
import { noteUnreadable } from '#shared/programs/canon'
import { known, NO_TITLE } from '../fields.ts'
import { comparablePath } from '../paths.ts'
import { lastActivity, latestFirst, mapLimit, readTailText } from '../scan.ts'
import type { SessionRef } from '../types.ts'
import { type CodexHead, deepTitle, ensureHeads, heads } from './heads.ts'
import { byName, codexSessionsDir, rolloutFiles } from './rollouts.ts'
import { codexTitlesFor } from './thread-names.ts'

const SCAN_CONCURRENCY = 32
const DEEP_CONCURRENCY = 8
const TAIL_BYTES = 32_768

interface FileState {
  mtime: number
  size: number
  activity: number
}

const stats = new Map<string, FileState>()
const shared = sharedRuns<SessionRef[]>()

function forgetGone(home: string, paths: readonly string[]) {
  const present = new Set(paths)
  const store = codexSessionsDir(home) + sep
  for (const path of heads.keys()) {
    if (present.has(path) || !path.startsWith(store)) continue
    heads.delete(path)
    stats.delete(path)
  }
}

/** In the folder itself or in one of its worktrees. */
function ranIn(folder: string): (head: CodexHead) => boolean {
  const own = comparablePath(folder)
  const worktrees = worktreesDirsOf(folder).map((each) => `${comparablePath(each)}/`)
  return ({ cwd }) => {
    const path = cwd && comparablePath(cwd)
    return path === own || worktrees.some((start) => path?.startsWith(start))
  }
}

async function stateOf({ id, path }: CodexHead, changed: Set<string>): Promise<FileState> {
  const { size, mtimeMs: mtime } = await stat(path)
  const before = stats.get(path)
  if (before?.size === size && before.mtime === mtime) return before
  const state = { mtime, size, activity: lastActivity((await readTailText(path, size, TAIL_BYTES)).text) ?? mtime }
  stats.set(path, state)
  changed.add(id)
  return state
}

interface Part {
  head: CodexHead
  state: FileState
}

/** After the user went back in a session it goes on in a further file. Answers the parts of each, in their order. */
function sessionsOf(parts: readonly Part[]): [Part, ...Part[]][] {
  const sessions = new Map<string, [Part, ...Part[]]>()
  for (const part of parts.toSorted((one, other) => byName(one.head.path, other.head.path))) {
    const before = sessions.get(part.head.id)
    if (before) before.push(part)
    else sessions.set(part.head.id, [part])
  }
  return [...sessions.values()]
}

async function list(home: string, cwd?: string): Promise<SessionRef[]> {
  const paths = await rolloutFiles(home)
  forgetGone(home, paths)
  const { found, unreadable } = await ensureHeads(paths, SCAN_CONCURRENCY)
  noteUnreadable('codex', unreadable.length, unreadable[0])

  const changed = new Set<string>()
  const looked = await mapLimit(cwd ? found.filter(ranIn(cwd)) : found, SCAN_CONCURRENCY, (head) =>
    stateOf(head, changed).then(
      (state) => [{ head, state }],
      () => [], // removed since the walk
    ),
  )
  const visible = sessionsOf(looked.flat())
  const asked = visible.filter(([{ head }]) => !head.background || !head.title).map(([{ head }]) => head.id)
  const names = await codexTitlesFor(home, asked, changed)

  const refs = await mapLimit(visible, DEEP_CONCURRENCY, async (parts) => {
    const [{ head, state }] = parts
    const last = parts.at(-1) ?? parts[0]
    const named = names.get(head.id) ?? {}
    // A session whose file cannot be searched is listed without a title.
    if (!head.background && !named.title && !named.first) await deepTitle(head, state.size).catch(() => {})
    const first = head.title ?? named.first
    const title = named.title ?? first ?? NO_TITLE
    return known<SessionRef>({
      provider: 'codex',
      sessionId: head.id,
      path: last.head.path,
      title,
      cwd: head.cwd,
      ...last.state,
      gitBranch: head.gitBranch,
      preview: first === title ? undefined : first,
      background: head.background || undefined,
    })
  })
  return refs.sort(latestFirst)
}

/** The sessions of a folder, or of all; after the first time it costs one look at each file's size and time. */
export const listCodexSessions = (home: string, cwd?: string): Promise<SessionRef[]> =>
  shared(`${home}|${cwd || '*'}`, () => list(home, cwd))
