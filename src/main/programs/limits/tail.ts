import { stat } from 'node:fs/promises'
import { readTailText } from '#main/programs/sessions'

const TAIL_BYTES = 262_144

/** The last whole lines of a file, without blank ones; none when it cannot be read. */
export async function readTail(path: string, bytes = TAIL_BYTES): Promise<string[]> {
  try {
    const { size } = await stat(path)
    const { text, cut } = await readTailText(path, size, bytes)
    return text
      .split('\n')
      .slice(cut ? 1 : 0)
      .filter((line) => line.trim())
  } catch {
    return [] // a session that has no file yet says nothing of limits
  }
}
