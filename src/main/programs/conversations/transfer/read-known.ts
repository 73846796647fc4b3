import type { ReadOptions } from '#main/programs/sessions'
import type { ConversationLink, LinkEntry } from '#shared/programs/conversations'
import type { Delivered } from '../store/sidecar.ts'
import { isCompactSummary } from './message-kinds.ts'
import { readNative } from './native.ts'
import { knownByCursor, recognise } from './recognise.ts'
import type { Run } from './run.ts'

/**
 * Reads the session, with how many of its messages it held when we last saw it. Where its program has put a summary in the
 * place of the history since, `messages` are those of the whole history: what was said before the summary may be new to us.
 */
export async function readKnown(
  run: Run,
  link: ConversationLink,
  entry: LinkEntry,
  stored: { delivered?: Delivered; isEmpty: boolean },
  options: ReadOptions,
) {
  const read = await readNative(run, link, entry, options)
  const seen = await recognise(read.session.messages, entry, stored.delivered)
  const isCut = !seen.known && read.messages.some(isCompactSummary)
  // A session that is read for the first time goes on from its summary, as its program does.
  if (!isCut || stored.isEmpty) return { ...read, ...seen }
  const { messages, session } = await readNative(run, link, entry, { ...options, beforeSummary: true })
  const known = seen.known ?? knownByCursor(session.messages, entry)
  // An older summary doesn't explain what is missing: the user went back.
  if (known === undefined && !isCompactSummary(read.messages[0])) return { ...read, ...seen }
  return { ...read, ...seen, messages, known }
}
