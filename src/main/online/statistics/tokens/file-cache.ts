import { stat } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import type { Parsed, ParseJob, Progress } from './parse-file.ts'
import type { Run } from './runs.ts'
import type { SessionFile } from './session-files.ts'

/** Most processors stay with the window and the agents: more threads, above all their ends, delay the echo of keys. */
const READERS = Math.min(6, Math.ceil(availableParallelism() / 4))
/** The answers of so many files are taken in without a pause. */
const STATS_AT_ONCE = 128

/** Parses files one after the other, away from the main thread. Null for a file that cannot be read. */
export interface Reader {
  parse(job: ParseJob): Promise<Parsed | null>
  close(): void
}

interface Version {
  mtimeMs: number
  size: number
}

export interface UsageFileEntry extends Progress, Version {
  /** The runs of each reading, in the file's order. */
  pieces: Run[][]
}

/** Keeps session files parsed, and reads only what the programs have added since. */
export function createFileCache(startReader: () => Reader) {
  const entries = new Map<string, UsageFileEntry>()

  async function changedOf(files: readonly SessionFile[]) {
    const changed: (SessionFile & Version)[] = []
    async function look(file: SessionFile) {
      const found = await stat(file.path).catch(() => undefined)
      const known = entries.get(file.path)
      if (!found?.isFile() || (known?.mtimeMs === found.mtimeMs && known.size === found.size)) return
      changed.push({ ...file, mtimeMs: found.mtimeMs, size: found.size })
    }
    for (let at = 0; at < files.length; at += STATS_AT_ONCE) {
      await Promise.all(files.slice(at, at + STATS_AT_ONCE).map(look))
    }
    return changed
  }

  async function ensureFile(reader: Reader, { path, source, mtimeMs, size }: SessionFile & Version) {
    const entry = entries.get(path)
    const parsed = await reader.parse({ path, source, known: entry && { parsedTo: entry.parsedTo, edge: entry.edge } })
    if (!parsed) return
    const { continued, runs, parsedTo, edge } = parsed
    const before = (continued && entry?.pieces) || []
    entries.set(path, { mtimeMs, size, parsedTo, edge, pieces: runs.length > 0 ? [...before, runs] : before })
  }

  /** The files that could be read, now or earlier, in the order given. The others are forgotten. */
  return async function bringUpToDate(files: readonly SessionFile[]): Promise<(SessionFile & UsageFileEntry)[]> {
    const present = new Set(files.map(({ path }) => path))
    for (const path of entries.keys()) if (!present.has(path)) entries.delete(path)
    // The largest first: no reader is left alone with a long file at the end.
    const waiting = (await changedOf(files)).sort((a, b) => a.size - b.size)
    async function work() {
      const reader = startReader()
      try {
        for (let file = waiting.pop(); file; file = waiting.pop()) await ensureFile(reader, file)
      } finally {
        reader.close()
      }
    }
    const ended = await Promise.allSettled(Array.from({ length: Math.min(READERS, waiting.length) }, work))
    for (const end of ended) if (end.status === 'rejected') throw end.reason
    return files.flatMap((file) => {
      const entry = entries.get(file.path)
      return entry ? [{ ...file, ...entry }] : []
    })
  }
}
