import { stat } from 'node:fs/promises'
import { writeJsonAtomic } from '#shared/platform'
import { isRecord } from '#shared/unknown'

export type JsonObject = Record<string, unknown>

/** Another program that keeps rewriting its file must not hold us up for ever: the last pass writes in any case. */
const MERGE_PASSES = 3

/** Editors of other programs leave a byte-order mark that the parser rejects. */
export const parseJsonText = (text: string): unknown => JSON.parse(text.replace(/^\uFEFF/, ''))

export function parseJsonObject(text: string): JsonObject {
  const parsed = parseJsonText(text)
  if (!isRecord(parsed)) throw new Error('не JSON-объект')
  return parsed
}

/**
 * Changes a JSON file that belongs to another program, which may rewrite it at any moment: a change that arrives
 * between the read and the write is read again and kept. False when `revise` has nothing to write.
 */
export async function reviseJson(
  path: string,
  read: () => Promise<JsonObject>,
  revise: (current: JsonObject) => JsonObject | undefined,
  { foreign = false } = {},
): Promise<boolean> {
  for (let pass = 1; ; pass++) {
    const seen = await versionOf(path)
    const next = revise(await read())
    if (!next) return false
    if (pass < MERGE_PASSES && (await versionOf(path)) !== seen) continue
    await writeJsonAtomic(path, next, { backup: false, foreign })
    return true
  }
}

/** The modification time alone is too coarse: two writes within some milliseconds share one. */
async function versionOf(path: string): Promise<string> {
  try {
    const { mtimeMs, size, ino } = await stat(path)
    return `${mtimeMs} ${size} ${ino}`
  } catch {
    return ''
  }
}
