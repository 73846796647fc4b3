import { createHash, randomUUID } from 'node:crypto'
import { blocksTextStart } from './messages.ts'
import type { CanonBlock, CanonRole, MessageOrigin } from './types.ts'

const FINGERPRINT_CHARS = 512

const sha1 = (text: string, digits: number): string => createHash('sha1').update(text).digest('hex').slice(0, digits)

/** Recognises a message by its content, also after another program has stored it under an id of its own. */
export const messageFingerprint = (role: CanonRole, blocks: readonly CanonBlock[]): string =>
  sha1(`${role}\0${blocksTextStart(blocks, FINGERPRINT_CHARS)}`, 12)

/** Position and fingerprint count only for a record that has no id of its own. */
export const messageId = (origin: MessageOrigin, seq: number, fingerprint: string): string =>
  `m_${sha1(`${origin.provider}|${origin.sessionId}|${origin.nativeId || `#${seq}:${fingerprint}`}`, 20)}`

export const newConversationId = (): string => `c_${randomUUID().replaceAll('-', '')}`

/** The conversation of a session that has no link yet; anybody can work it out. */
export const conversationIdFor = (agentKind: string, sessionId: string): string =>
  `c_${sha1(`${agentKind}|${sessionId}`, 32)}`
