import { readFile } from 'node:fs/promises'
import { isMissing } from '#shared/platform'

/** Only a missing file gives the fallback: a damaged one must not be taken for an empty one and written over. */
export async function readJson(path: string, fallback: unknown): Promise<unknown> {
  try {
    return JSON.parse(await readFile(path, 'utf8'))
  } catch (error) {
    if (isMissing(error)) return fallback
    throw error
  }
}
