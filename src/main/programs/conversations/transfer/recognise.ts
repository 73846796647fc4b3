// How we know again what a session held when we last saw it.
import { createHash, type Hash } from 'node:crypto'
import { createPacer, jsonPieces } from '#main/base/timing'
import { type CanonMessage, messageFingerprint, stripHandoffs } from '#shared/programs/canon'
import type { LinkEntry, NativeProjection } from '#shared/programs/conversations'
import { entryKey } from '../providers.ts'
import type { Delivered } from '../store/sidecar.ts'

/** To be raised with every change of what the readers make of a program's records. */
const READING_RULES = 3
/** Hashing so many characters takes about a millisecond. */
const SLICE_CHARS = 262_144

/** Texts are hashed as they are, behind their length: turning them into JSON would take longer than the hashing. */
function* hashedPieces({ role, blocks }: CanonMessage): Generator<string> {
  const texts = blocks.map((block) => ('text' in block ? (block.text ?? '') : ''))
  yield* jsonPieces([role, blocks.map((block, index) => ({ ...block, text: texts[index]?.length }))])
  for (const text of texts) {
    for (let from = 0; from < text.length; from += SLICE_CHARS) yield text.slice(from, from + SLICE_CHARS)
  }
}

/**
 * The projection of the messages, and whether they still begin with those of the `earlier` one. `grown`: they do, but for the
 * parts that its last answer has got since.
 */
export async function project(
  messages: readonly CanonMessage[],
  earlier?: NativeProjection,
): Promise<{ projection: NativeProjection; continues: boolean; grown?: boolean }> {
  const pacer = createPacer()
  async function add(hash: Hash, message: CanonMessage) {
    for (const piece of hashedPieces(message)) {
      hash.update(piece)
      if (pacer.due()) await pacer.rest()
    }
    return hash
  }
  const hash = createHash('sha256')
  /** of the messages without those parts */
  let before: Hash | undefined
  let continues = earlier?.count === 0
  let grown = false
  for (const [index, message] of messages.entries()) {
    const { at, blocks = 0 } = earlier?.answer ?? {}
    if (before) await add(before, message)
    else if (index === at && message.blocks.length > blocks) {
      before = await add(hash.copy(), { ...message, blocks: message.blocks.slice(0, blocks) })
    }
    await add(hash, message)
    if (index + 1 !== earlier?.count) continue
    continues = hash.copy().digest('hex') === earlier.hash
    grown = !continues && before?.digest('hex') === earlier.hash
    before = undefined
  }
  const at = messages.findLastIndex(({ role }) => role === 'assistant')
  const answer = at < 0 ? undefined : { at, blocks: messages[at]!.blocks.length }
  const projection = { count: messages.length, hash: hash.digest('hex'), answer, rules: READING_RULES }
  return { projection, continues, grown }
}

/** What an answer has got since stands behind the known messages as one of its own: other sessions hold those as they were. */
function splitGrown(messages: readonly CanonMessage[], { count, answer }: NativeProjection): CanonMessage[] {
  const { at, blocks } = answer!
  const { id, origin, ...message } = messages[at]!
  const known = { ...message, id, origin, blocks: message.blocks.slice(0, blocks) }
  const added = { ...message, id: `${id}+${blocks}`, origin: { ...origin, raw: undefined } }
  return [
    ...messages.slice(0, at),
    known,
    ...messages.slice(at + 1, count),
    { ...added, blocks: message.blocks.slice(blocks) },
    ...messages.slice(count),
  ]
}

/** Only plain text comes back from another program as it went in; the others get the empty fingerprint. */
const deliveredFingerprint = ({ role, blocks }: CanonMessage): string =>
  blocks.length > 0 && blocks.every(({ type }) => type === 'text') ? messageFingerprint(role, blocks) : ''

export async function deliveredFingerprints(messages: readonly CanonMessage[]): Promise<string[]> {
  const pacer = createPacer()
  const fingerprints: string[] = []
  for (const message of messages) {
    fingerprints.push(deliveredFingerprint(message))
    if (pacer.due()) await pacer.rest()
  }
  return fingerprints
}

/** How many of a session's messages make up what was delivered to it; undefined when that is not found in it. */
export function deliveredPrefix(found: readonly string[], expected: readonly string[] = []): number | undefined {
  let position = 0
  for (const fingerprint of expected.filter(Boolean)) {
    position = found.indexOf(fingerprint, position) + 1
    if (position === 0) return undefined
  }
  if (position === 0) return undefined
  if (expected.at(-1) === '') while (found[position] === '') position++
  return position
}

/**
 * How many messages there are up to the one that the cursor ended with; nothing when that is gone. Where nothing was said
 * between two moves, it ended with a hand-off text of ours. OpenCode has that at its beginning, where it tells nothing.
 */
export function knownByCursor(session: readonly CanonMessage[], { readCursor }: LinkEntry): number | undefined {
  const id = readCursor?.lastNativeId
  const at = id ? session.findLastIndex(({ origin }) => origin.nativeId === id || origin.lastNativeId === id) : -1
  return stripHandoffs(session.slice(0, at + 1)).length || undefined
}

/**
 * `known`: how many of the messages the session held when we last saw it; undefined when those are not found. `messages`: as
 * they are to be joined with the known ones.
 */
export async function recognise(session: readonly CanonMessage[], entry: LinkEntry, delivered: Delivered = {}) {
  const messages = stripHandoffs(session)
  const earlier = entry.nativeProjection
  const { projection, continues, grown } = await project(messages, earlier)
  const fingerprints = await deliveredFingerprints(messages)
  if (!earlier) return { projection, fingerprints, known: deliveredPrefix(fingerprints, delivered[entryKey(entry)]) }
  if (grown) return { projection, fingerprints, known: earlier.count, messages: splitGrown(messages, earlier) }
  if (continues || earlier.rules === READING_RULES) {
    return { projection, fingerprints, known: continues ? earlier.count : undefined }
  }
  // An earlier version of the application has read the same records as other messages. Codex's cursor names none.
  const known = entry.readCursor?.lastNativeId ? knownByCursor(session, entry) : earlier.count
  return { projection, fingerprints, known: known && known <= messages.length ? known : undefined }
}
