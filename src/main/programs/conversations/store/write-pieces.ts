import { encodeText } from '#main/programs/sessions'
import { sweepAtomicTemps, writeTextAtomic } from '#shared/platform'

/** Writes a file of any size whole or not at all. It must have no other writer at the same time. */
export async function writePieces(path: string, pieces: Iterable<string>): Promise<void> {
  // What a killed write left behind may be as large as the conversation.
  await sweepAtomicTemps(path, 0)
  await writeTextAtomic(path, encodeText(pieces))
}
