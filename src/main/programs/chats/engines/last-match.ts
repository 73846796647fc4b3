import { stat } from 'node:fs/promises'
import { readTailText } from '#main/programs/sessions'

/** Totals are written at the end of a turn or of a run, so they are nearly always among the last lines. */
const TAIL_SIZES = [64 * 1024, 8 * 1024 * 1024]

/** The first group of the last match in a session file. A file that cannot be read is for the program to complain of. */
export async function lastMatch(path: string, pattern: RegExp): Promise<string | undefined> {
  try {
    const { size } = await stat(path)
    for (const bytes of TAIL_SIZES) {
      const { text, cut } = await readTailText(path, size, bytes)
      const last = [...text.matchAll(pattern)].at(-1)
      if (last || !cut) return last?.[1]
    }
  } catch {}
}
