// When the user goes back in a session or forks it, Codex goes on in a further file, which names how much of the history
// before it still holds.

import { basename } from 'node:path'
import { readRange } from '../scan.ts'
import { parseMeta } from './format.ts'
import { HEAD_BYTES_MAX, rolloutsOf } from './rollouts.ts'

export interface RolloutPart {
  path: string
  /** Lines of the file with this number and higher ones were taken back. */
  end: number
}

/** The files that make up the history of the one at `path`, in their order. */
export async function partsOf(home: string, path: string): Promise<RolloutPart[]> {
  const own = { path, end: Number.POSITIVE_INFINITY }
  const base = parseMeta(await readRange(path, 0, HEAD_BYTES_MAX))?.history_base
  if (!base?.thread_id) return [own]
  const before = (await rolloutsOf(home, base.thread_id)).findLast((other) => basename(other) < basename(path))
  if (!before) return [own]
  const parts = await partsOf(home, before)
  return [...parts.map((part) => ({ ...part, end: Math.min(part.end, base.end_ordinal_exclusive) })), own]
}
