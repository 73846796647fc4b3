import { open } from 'node:fs/promises'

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

/** Callers that ask for the same while it is under way share one run. */
export function singleFlight<T>(): (key: string, run: () => Promise<T>) => Promise<T> {
  const running = new Map<string, Promise<T>>()
  return (key, run) => {
    const shared = running.get(key)
    if (shared) return shared
    const started = run().finally(() => running.delete(key))
    running.set(key, started)
    return started
  }
}

export async function readRange(path: string, from: number, length: number): Promise<string> {
  if (length <= 0) return ''
  const file = await open(path, 'r')
  try {
    const buffer = Buffer.allocUnsafe(length)
    let filled = 0
    while (filled < length) {
      const { bytesRead } = await file.read(buffer, filled, length - filled, Math.max(0, from) + filled)
      if (bytesRead === 0) break
      filled += bytesRead
    }
    return buffer.toString('utf8', 0, filled)
  } finally {
    await file.close()
  }
}

/** The end of a file; `cut` when it does not begin at the file's start. */
export async function readTailText(path: string, size: number, bytes: number): Promise<{ text: string; cut: boolean }> {
  const from = Math.max(0, size - bytes)
  return { text: await readRange(path, from, size - from), cut: from > 0 }
}

function isoMs(value: unknown): number | undefined {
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
  try {
    const record: unknown = JSON.parse(line)
    if (typeof record === 'object' && record !== null) return isoMs((record as { timestamp?: unknown }).timestamp)
  } catch {} // a line that is cut is searched as text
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
