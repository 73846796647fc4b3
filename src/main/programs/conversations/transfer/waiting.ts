import { type CanonMessage, type CanonSession, messageFingerprint, messageId, renumber } from '#shared/programs/canon'

const idStart = (sessionId: string) => `yelto-waiting:${sessionId}:`

/** Whether the message was a prompt that waited in the session, whose program may have taken it up since. */
export const hasWaitedIn = (sessionId: string, { origin }: CanonMessage): boolean =>
  origin.nativeId?.startsWith(idStart(sessionId)) === true

/**
 * The conversation with the prompts that its program had not taken up when it left: as messages, or the next program but
 * one would no longer know them. The program's records may name them for ever, so those that are known are left out.
 */
export function withWaiting(session: CanonSession): CanonSession {
  const { messages, pending, meta } = session
  const { queuedUserMessages: prompts } = pending
  if (prompts.length === 0) return session
  const known = new Set(messages.map(({ id }) => id))
  const waiting = prompts.flatMap((text, at) => {
    const blocks: CanonMessage['blocks'] = [{ type: 'text', text }]
    const times = prompts.slice(0, at).filter((earlier) => earlier === text).length
    const nativeId = `${idStart(meta.sourceSessionId)}${times}:${messageFingerprint('user', blocks)}`
    // No session holds it, also not the one in which it was typed.
    const origin = { provider: meta.sourceProvider, sessionId: '', nativeId }
    const id = messageId(origin, 0, '')
    return known.has(id) ? [] : { text, message: { id, role: 'user' as const, seq: 0, blocks, origin } }
  })
  return {
    ...session,
    messages: renumber([...messages, ...waiting.map(({ message }) => message)]),
    pending: { ...pending, queuedUserMessages: waiting.map(({ text }) => text) },
  }
}
