import { stat } from 'node:fs/promises'
import { readTailText } from '#main/programs/sessions'
import { orMissing, readWithRetry } from '#shared/platform'

const TAIL_BYTES = 262_144

/** The last whole lines of a file, without blank ones; none while there is no file. Rejects when it can't be read now. */
export async function tailOf(path: string, bytes = TAIL_BYTES): Promise<string[]> {
  const read = async () => readTailText(path, (await stat(path)).size, bytes)
  const { text = '', cut = false } = (await orMissing(readWithRetry(read))) ?? {}
  return text
    .split('\n')
    .slice(cut ? 1 : 0)
    .filter((line) => line.trim())
}

/** The same for who only looks: what can't be read says nothing of limits. */
export const readTail = (path: string, bytes?: number): Promise<string[]> => tailOf(path, bytes).catch(() => [])
