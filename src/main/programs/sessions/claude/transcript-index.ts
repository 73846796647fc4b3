import { existsSync, readdirSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { claudeHome } from '#main/base/platform'
import { UUID } from '#shared/programs/harness'
import { mapLimit } from '../scan.ts'
import { isSessionName, projectKey, projectsDir, standardPath } from './project-key.ts'

const INDEX_CONCURRENCY = 32
const INDEX_TTL_MS = 60_000
/** A session that an index does not hold may have begun after it was built. */
const INDEX_MISS_TTL_MS = 5000
const EXISTS_TTL_MS = 5000

const TRANSCRIPT = '.jsonl'

/** Which project folder holds the transcript of which session. */
interface TranscriptIndex {
  /** the start of the build, by a clock that nobody sets back */
  at: number
  transcripts: Map<string, string>
  /** sessions that left a folder of their own, with or without a transcript */
  folders: Set<string>
}

interface Slot {
  ready?: TranscriptIndex
  building?: Promise<TranscriptIndex>
}

export interface ClaudeLocation {
  transcript: boolean
  path?: string
  /** the session once ran, whether or not its transcript was kept */
  traces: boolean
}

const slots = new Map<string, Slot>()
const known = new Map<string, { exists: boolean; at: number }>()
let generation = 0

function slotOf(projects: string): Slot {
  const slot = slots.get(projects) ?? {}
  slots.set(projects, slot)
  return slot
}

async function buildIndex(projects: string): Promise<TranscriptIndex> {
  const index: TranscriptIndex = { at: performance.now(), transcripts: new Map(), folders: new Set() }
  const keys = await readdir(projects, { withFileTypes: true }).catch(() => [])
  const folders = keys.filter((entry) => entry.isDirectory())
  await mapLimit(folders, INDEX_CONCURRENCY, async ({ name: key }) => {
    for (const entry of await readdir(join(projects, key), { withFileTypes: true }).catch(() => [])) {
      const { name } = entry
      const id = name.slice(0, -TRANSCRIPT.length)
      if (entry.isFile() && name.endsWith(TRANSCRIPT) && !index.transcripts.has(id)) index.transcripts.set(id, key)
      if (entry.isDirectory() && UUID.test(name)) index.folders.add(name)
    }
  })
  return index
}

/** The index of a store, at most `maxAgeMs` old. */
export async function claudeIndex(home = claudeHome(), maxAgeMs = INDEX_TTL_MS): Promise<TranscriptIndex> {
  const projects = projectsDir(home)
  while (true) {
    const slot = slotOf(projects)
    if (slot.ready && performance.now() - slot.ready.at < maxAgeMs) return slot.ready
    const started = generation
    slot.building ??= buildIndex(projects).then((index) => {
      slot.building = undefined
      if (generation === started) slot.ready = index
      return index
    })
    const index = await slot.building
    // sessions were written during the build, which may have missed them
    if (generation === started) return index
  }
}

/** Reads the index ahead of the first question. */
export const warmClaudeIndex = (home?: string): void => void claudeIndex(home)

/** Sessions have been written or taken over: what was found before may be wrong. */
export function resetClaudeSessionCache(): void {
  generation += 1
  slots.clear()
  known.clear()
}

export const transcriptAt = (projects: string, key: string, id: string): string => join(projects, key, id + TRANSCRIPT)

const directPath = (projects: string, cwd: string, id: string): string => transcriptAt(projects, projectKey(cwd), id)

function indexedPath(projects: string, index: TranscriptIndex | undefined, id: string): string | undefined {
  const key = index?.transcripts.get(id)
  const path = key === undefined ? undefined : transcriptAt(projects, key, id)
  return path && existsSync(path) ? path : undefined
}

function searchAll(projects: string, id: string): boolean {
  try {
    return readdirSync(projects).some((key) => existsSync(transcriptAt(projects, key, id)))
  } catch {
    return false // no store yet
  }
}

/** Whether Claude Code can resume the session; it does so from any folder. */
export function claudeSessionExists(cwd: string, sessionId: string, home = claudeHome()): boolean {
  if (!isSessionName(sessionId)) return false
  const projects = projectsDir(home)
  if (existsSync(directPath(projects, cwd, sessionId))) return true
  const key = `${projects}|${sessionId}`
  const before = known.get(key)
  if (before && performance.now() - before.at < EXISTS_TTL_MS) return before.exists
  const index = slots.get(projects)?.ready
  const fresh = index && performance.now() - index.at < EXISTS_TTL_MS
  const exists = fresh ? indexedPath(projects, index, sessionId) !== undefined : searchAll(projects, sessionId)
  known.set(key, { exists, at: performance.now() })
  return exists
}

/** The transcript where a session of this folder has it; other folders are not searched. */
export function claudeTranscriptPath(home: string, cwd: string, sessionId: string): string | undefined {
  const id = sessionId.trim()
  const path = isSessionName(id) ? standardPath(home, cwd, id) : undefined
  return path && existsSync(path) ? path : undefined
}

/** `fresh`: a new session is about to start under the id, which must not wait for a look at the whole store. */
export async function locateClaudeSession(
  sessionId: string,
  { home = claudeHome(), cwd, fresh = false }: { home?: string; cwd: string; fresh?: boolean },
): Promise<ClaudeLocation> {
  if (!isSessionName(sessionId)) return { transcript: false, traces: false }
  const projects = projectsDir(home)
  const direct = directPath(projects, cwd, sessionId)
  if (existsSync(direct)) return { transcript: true, path: direct, traces: true }
  const index = fresh ? readyIndex(home, projects) : await indexFor(sessionId, home, projects)
  const path = indexedPath(projects, index, sessionId)
  if (path) return { transcript: true, path, traces: true }
  const traces = index?.folders.has(sessionId) || existsSync(join(home, 'file-history', sessionId))
  return { transcript: false, traces }
}

function readyIndex(home: string, projects: string): TranscriptIndex | undefined {
  const index = slots.get(projects)?.ready
  if (index && performance.now() - index.at < INDEX_TTL_MS) return index
  warmClaudeIndex(home)
  return undefined
}

async function indexFor(sessionId: string, home: string, projects: string): Promise<TranscriptIndex> {
  const index = await claudeIndex(home)
  const missed = !indexedPath(projects, index, sessionId) && performance.now() - index.at >= INDEX_MISS_TTL_MS
  return missed ? claudeIndex(home, INDEX_MISS_TTL_MS) : index
}

/** How long the conversation is, in bytes; 0 when it has no transcript. */
export async function claudeTranscriptSize(sessionId: string, cwd: string, home?: string): Promise<number> {
  const { path } = await locateClaudeSession(sessionId, { home, cwd })
  return path ? stat(path).then(({ size }) => size) : 0
}
