import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isRecord, parsedOrNothing, plainJson } from '#shared/base'

type JsonObject = Record<string, unknown>

/** OpenCode's JSON may hold comments and last commas. Nothing for a text that is no object even without them. */
export function readOpencodeConfig(text = ''): JsonObject | undefined {
  const config = parsedOrNothing(plainJson(text).trim() || '{}')
  return isRecord(config) ? config : undefined
}

/** Reads a configuration. Files that it names by a path beside itself are found from everywhere. */
export function readOpencodeFile(path: string): JsonObject | undefined {
  try {
    const text = readFileSync(path, 'utf8')
    return readOpencodeConfig(
      text.replace(/\{file:(\.[^"}]+)\}/g, (_all, file) => `{file:${join(dirname(path), file).replaceAll('\\', '/')}}`),
    )
  } catch {
    return undefined // most users have no such file
  }
}
