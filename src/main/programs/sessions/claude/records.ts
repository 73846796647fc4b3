import { randomUUID } from 'node:crypto'
import { withProgress } from '#main/base/timing'
import { type CanonMessage, HANDOFF_MARKER, isHandshake } from '#shared/programs/canon'
import type { Json } from '../fields.ts'
import { ownRecords, promptsOf } from '../messages.ts'
import { isoMs } from '../scan.ts'
import type { AdapterWriteRequest } from '../types.ts'
import { contentsOf, type Said } from './content.ts'
import { OWN_VERSION } from './transcript.ts'

const MAX_EPOCH_MS = 8_640_000_000_000_000

/** Makes the records of one write, each the child of the one before, the first of `parent`. */
export function createRecorder(sessionId: string, cwd: string, parent: string | null, warnings: string[]) {
  let floor = 0
  /** Claude Code drops the results of calls that are not in the answer right before them: records of one share its id. */
  let answerId: string | undefined

  /** Never earlier than the record before. */
  function stamp(time = 0): string {
    const usable = time > 0 && time <= MAX_EPOCH_MS
    floor = Math.min(Math.max(floor, usable ? time : Math.max(floor + 1, Date.now())), MAX_EPOCH_MS)
    return new Date(floor).toISOString()
  }

  function link() {
    const parentUuid = parent
    parent = randomUUID()
    return { uuid: parent, parentUuid }
  }

  const begin = (type: Said['role'], time?: number) => ({
    type,
    ...link(),
    timestamp: stamp(time),
    sessionId,
    cwd,
    version: OWN_VERSION,
  })

  function copy(record: Json, time?: number): Json {
    const own = isoMs(record.timestamp)
    floor = Math.max(floor, own ?? 0)
    return {
      ...record,
      ...link(),
      sessionId,
      ...('session_id' in record && { session_id: sessionId }),
      ...(own === undefined && { timestamp: stamp(time) }),
    }
  }

  function recordsOf(message: CanonMessage): Json[] {
    const own = ownRecords(message, 'claude')
    if (own.length > 0) {
      answerId = undefined
      return own.map((record) => copy(record, message.ts))
    }
    return contentsOf(message, warnings).map((said) => {
      if (said.role === 'assistant') answerId ??= `msg_${randomUUID()}`
      // A result made up for an open call stands right behind that one, and further calls of the answer may follow.
      else if (!message.synthetic) answerId = undefined
      return {
        ...begin(said.role, message.ts),
        isSidechain: false,
        message: said.role === 'assistant' ? { id: answerId, ...said } : said,
        ...(said.role === 'user' && { userType: 'external' }),
      }
    })
  }

  function* records(
    { session, handshake, onProgress }: AdapterWriteRequest,
    messages: readonly CanonMessage[],
    name?: string,
  ): Generator<Json> {
    if (handshake) {
      const content = isHandshake(handshake) ? handshake : `${HANDOFF_MARKER}\n\n${handshake}`
      yield { ...begin('user'), userType: 'external', isSidechain: false, message: { role: 'user', content } }
    }
    for (const message of withProgress(messages, onProgress)) yield* recordsOf(message)
    if (name) yield { type: 'ai-title', aiTitle: name, sessionId }
    if (!handshake && messages.length === 0) return
    const [last] = promptsOf(session.messages.toReversed())
    const lastPrompt = last?.join('\n') ?? (session.meta.title || undefined)
    yield { type: 'last-prompt', lastPrompt, leafUuid: parent, sessionId, timestamp: stamp() }
  }

  return { records, lastUuid: () => parent ?? undefined }
}
