import { existsSync, readdirSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { codexHome as profileCodexHome } from '#main/base/platform'
import { twoDigits } from '#shared/base'
import { mapLimit, newestFile, readRange } from '../scan.ts'
import { CODEX_VERIFIED_VERSION, parseMeta } from './format.ts'

/** Year, month and day are levels 1 to 3; the rest is room for other layouts. */
const MAX_SCAN_DEPTH = 5
const WALK_CONCURRENCY = 8
const CACHE_TTL_MS = 5000
const INDEX_TTL_MS = 5000
const WALK_TTL_MS = 1500
const VERSION_TTL_MS = 60_000
export const HEAD_BYTES = 65_536
export const HEAD_BYTES_MAX = 1_048_576
const ID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/

interface IndexedRollout {
  /** in lower case */
  name: string
  path: string
}

/** The caches' ages are measured by a clock that no one sets: one set back by hours would hide new sessions as long. */
const found = new Map<string, { path?: string; at: number }>()
const indexes = new Map<string, { at: number; files: IndexedRollout[] }>()
const walks = new Map<string, { at: number; files: Promise<string[]> }>()
const versions = new Map<string, { at: number; version: string }>()

/** The folder in which Codex keeps its sessions and configuration when it is started with this environment. */
export const codexHome = (env?: Readonly<Record<string, string | undefined>>): string =>
  env?.CODEX_HOME?.trim() || profileCodexHome()

export const codexSessionsDir = (home = codexHome()): string => join(home, 'sessions')

/** The names of a session's files begin with their times. */
export const byName = (one: string, other: string): number => (basename(one) < basename(other) ? -1 : 1)

const isRolloutName = (name: string): boolean => /^rollout-.*\.jsonl$/i.test(name)

/**
 * The session that a file belongs to; empty when its name has none. The file in which a session goes on after a step back
 * has a second id, behind that of the session.
 */
export const codexThreadOf = (path: string): string => ID.exec(basename(path).toLowerCase())?.[0] ?? ''

/** Where a new session goes: Codex files them by the local day and time of their start. */
export function rolloutPath(home: string, id: string, when = new Date()): string {
  const day = [String(when.getFullYear()).padStart(4, '0'), twoDigits(when.getMonth() + 1), twoDigits(when.getDate())]
  const time = [when.getHours(), when.getMinutes(), when.getSeconds()].map(twoDigits)
  return join(codexSessionsDir(home), ...day, `rollout-${day.join('-')}T${time.join('-')}-${id}.jsonl`)
}

function listSync(dir: string) {
  try {
    return readdirSync(dir, { withFileTypes: true })
  } catch {
    return [] // gone, or not for us to read
  }
}

/** The newest first: the sessions that are asked for mostly are. */
function indexRollouts(dir: string, depth = 0): IndexedRollout[] {
  const entries = listSync(dir).sort((a, b) => (a.name < b.name ? 1 : -1))
  const files = entries
    .filter((entry) => entry.isFile() && isRolloutName(entry.name))
    .map(({ name }) => ({ name: name.toLowerCase(), path: join(dir, name) }))
  if (depth === MAX_SCAN_DEPTH) return files
  const folders = entries.filter((entry) => entry.isDirectory())
  return [...files, ...folders.flatMap(({ name }) => indexRollouts(join(dir, name), depth + 1))]
}

function storeIndex(home: string): IndexedRollout[] {
  const known = indexes.get(home)
  if (known && performance.now() - known.at < INDEX_TTL_MS) return known.files
  const files = indexRollouts(codexSessionsDir(home))
  indexes.set(home, { at: performance.now(), files })
  return files
}

function lookupRollout(home: string, id: string): string | undefined {
  const search = () => storeIndex(home).find(({ name }) => name.includes(id))?.path
  const path = search()
  if (!path || existsSync(path)) return path
  indexes.delete(home)
  const moved = search()
  return moved && existsSync(moved) ? moved : undefined
}

/** The file of a session; reads folders only. */
export function findCodexRollout(sessionId: string, home = codexHome()): string | undefined {
  const id = sessionId.trim().toLowerCase()
  if (!id) return undefined
  const key = `${home}|${id}`
  const known = found.get(key)
  if (known?.path ? existsSync(known.path) : known && performance.now() - known.at < CACHE_TTL_MS) return known?.path
  const path = lookupRollout(home, id)
  found.set(key, { path, at: performance.now() })
  return path
}

/** All files of a session, which has several after the user went back in it; the last is the one that is written. */
export async function rolloutsOf(home: string, sessionId: string): Promise<string[]> {
  const id = sessionId.trim().toLowerCase()
  const files = id ? await rolloutFiles(home) : []
  // The names begin with the time.
  return files.filter((path) => basename(path).toLowerCase().includes(id)).sort(byName)
}

/** The file in which a session goes on now; `path` is where it was last known. */
export async function rolloutOf(home: string, sessionId: string, path?: string): Promise<string | undefined> {
  walks.delete(home)
  return (await rolloutsOf(home, sessionId)).at(-1) ?? (path && existsSync(path) ? path : undefined)
}

/** A file that we have just written: found at once, whatever was missed before. */
export function rememberCodexRollout(sessionId: string, home: string, path: string): void {
  const id = sessionId.toLowerCase()
  found.set(`${home}|${id}`, { path, at: performance.now() })
  walks.delete(home)
  indexes.get(home)?.files.unshift({ name: basename(path).toLowerCase(), path })
}

async function collectRollouts(dir: string, depth = 0): Promise<string[]> {
  const entries = await readdir(dir, { withFileTypes: true }).catch(() => [])
  const files = entries.filter((entry) => entry.isFile() && isRolloutName(entry.name))
  const folders = depth < MAX_SCAN_DEPTH ? entries.filter((entry) => entry.isDirectory()) : []
  const below = await mapLimit(folders, WALK_CONCURRENCY, ({ name }) => collectRollouts(join(dir, name), depth + 1))
  return [...files.map(({ name }) => join(dir, name)), ...below.flat()]
}

/** All session files of a home, in no order. */
export function rolloutFiles(home: string): Promise<string[]> {
  const known = walks.get(home)
  if (known && performance.now() - known.at < WALK_TTL_MS) return known.files
  const files = collectRollouts(codexSessionsDir(home))
  walks.set(home, { at: performance.now(), files })
  return files
}

/** As `rolloutOf`, from the last walk through the store if that knows the session: all panes ask at the start. */
export const locateCodexRollout = async (sessionId: string, home = codexHome()): Promise<string | undefined> =>
  (await rolloutsOf(home, sessionId)).at(-1) ?? rolloutOf(home, sessionId)

/** The version of Codex that wrote the newest session: asking the program itself would take too long. */
export async function codexCliVersion(home: string): Promise<string> {
  const known = versions.get(home)
  if (known && performance.now() - known.at < VERSION_TTL_MS) return known.version
  let version = CODEX_VERIFIED_VERSION
  try {
    const newest = await newestFile(await rolloutFiles(home))
    const written = newest && parseMeta(await readRange(newest, 0, HEAD_BYTES))?.cli_version
    if (written && typeof written === 'string') version = written
  } catch {} // the newest file is being written or removed
  versions.set(home, { at: performance.now(), version })
  return version
}

/** The ids of all sessions of a home, by the names of their files. */
export const codexSessionIds = async (home = codexHome()): Promise<string[]> => [
  ...new Set((await rolloutFiles(home)).map(codexThreadOf).filter(Boolean)),
]
