import { isRecord } from '#shared/base'
import { writeJsonAtomic } from '#shared/platform'
import { writeRevision } from './foreign-file.ts'

export type JsonObject = Record<string, unknown>

/** Editors of other programs leave a byte-order mark that the parser rejects. */
export const parseJsonText = (text: string): unknown => JSON.parse(text.replace(/^\uFEFF/, ''))

export function parseJsonObject(text: string): JsonObject {
  const parsed = parseJsonText(text)
  if (!isRecord(parsed)) throw new Error('не JSON-объект')
  return parsed
}

export type Revise = (current: JsonObject) => JsonObject | undefined | Promise<JsonObject | undefined>

/** Changes a JSON file that belongs to another program. False when `revise` has nothing to write. */
export function reviseJson(path: string, read: () => Promise<JsonObject>, revise: Revise): Promise<boolean> {
  const make = async () => revise(await read())
  return writeRevision(path, make, (next, check) =>
    writeJsonAtomic(path, next, { backup: false, foreign: true, check }),
  )
}
