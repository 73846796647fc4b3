import { type FileHandle, open, stat } from 'node:fs/promises'
import { objectOnly, parsedOrNothing } from '#shared/base'
import type { SessionRef } from './types.ts'

const STAT_CONCURRENCY = 32
const START_BYTES = 65_536
const ISO_TIME = /^\d{4}-\d{2}-\d{2}T/
const TIMESTAMP = /"timestamp":"(\d{4}-\d{2}-\d{2}T[\d:.]+(?:Z|[+-]\d{2}:\d{2})?)"/g

/** Maps with at most `limit` calls under way; the results keep the order of the items. */
export async function mapLimit<T, R>(
  items: readonly T[],
  limit: number,
  fn: (item: T, index: number) => Promise<R>,
): Promise<R[]> {
  const results: R[] = new Array(items.length)
  let next = 0
  const worker = async () => {
    while (next < items.length) {
      const index = next++
      results[index] = await fn(items[index] as T, index)
    }
  }
  await Promise.all(Array.from({ length: Math.min(Math.max(limit, 1), items.length) }, worker))
  return results
}

export const latestFirst = (a: SessionRef, b: SessionRef): number =>
  (b.activity ?? b.mtime) - (a.activity ?? a.mtime) || a.sessionId.localeCompare(b.sessionId)

/** The first items; all of them when there is no limit. */
export const firstOf = <T>(items: readonly T[], limit = 0): T[] => items.slice(0, limit > 0 ? limit : undefined)

/** The file that was written to last, of those that hold anything. */
export async function newestFile(paths: readonly string[]): Promise<string | undefined> {
  const times = await mapLimit(paths, STAT_CONCURRENCY, async (path) => {
    const file = await stat(path).catch(() => undefined)
    return file?.isFile() && file.size > 0 ? file.mtimeMs : -1
  })
  return paths[times.indexOf(times.reduce((a, b) => Math.max(a, b), 0))]
}

export const readRange = async (path: string, from: number, length: number): Promise<string> =>
  (await readBytes(path, from, length)).toString()

export async function readBytes(path: string, from: number, length: number): Promise<Buffer> {
  if (length <= 0) return Buffer.alloc(0)
  const file = await open(path, 'r')
  return readOpenFile(file, Math.max(0, from), length).finally(() => file.close())
}

export async function readOpenFile(file: FileHandle, from: number, length: number): Promise<Buffer> {
  const buffer = Buffer.allocUnsafe(length)
  let filled = 0
  while (filled < length) {
    const { bytesRead } = await file.read(buffer, filled, length - filled, from + filled)
    if (bytesRead === 0) break
    filled += bytesRead
  }
  return buffer.subarray(0, filled)
}

/** Whether a session's file has any: after a power cut it may be empty, or all zeros. Rejects for one that can't be read. */
export const holdsRecords = async (path: string): Promise<boolean> => /^\{/m.test(await readRange(path, 0, START_BYTES))

/** The end of a file; `cut` when it does not begin at the file's start. */
export async function readTailText(path: string, size: number, bytes: number): Promise<{ text: string; cut: boolean }> {
  const from = Math.max(0, size - bytes)
  return { text: await readRange(path, from, size - from), cut: from > 0 }
}

export function isoMs(value: unknown): number | undefined {
  const time = typeof value === 'string' && ISO_TIME.test(value) ? Date.parse(value) : Number.NaN
  return Number.isNaN(time) ? undefined : time
}

/** When something last happened in a session, by the end of its file. */
export function lastActivity(tail: string): number | undefined {
  for (const line of tail.split('\n').reverse()) {
    const time = line.trim() ? timeOf(line) : undefined
    if (time !== undefined) return time
  }
  return undefined
}

function timeOf(line: string): number | undefined {
  const record = objectOnly(parsedOrNothing(line))
  if (record) return isoMs(record.timestamp)
  // A line that is cut is searched as text.
  return [...line.matchAll(TIMESTAMP)].map(([, time]) => isoMs(time)).findLast((time) => time !== undefined)
}

/** The beginning of a text field in a line of JSON that may be cut short. */
export function fieldPrefix(line: string, field: string, max = 400): string {
  const value = new RegExp(`"${field}":"((?:[^"\\\\]|\\\\[\\s\\S]){0,${2 * max}})`).exec(line)?.[1] ?? ''
  // Escapes are read from the left: the second half of an escaped backslash begins none.
  const whole = value.replace(/(\\\\)|\\u[0-9a-fA-F]{0,3}$/g, '$1')
  try {
    return String(JSON.parse(`"${whole}"`)).slice(0, max)
  } catch {
    return ''
  }
}
