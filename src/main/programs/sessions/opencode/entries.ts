// OpenCode's import adds the messages whose ids it does not hold, so the same message must always get the same id.

import { createHash } from 'node:crypto'
import type { CanonSession } from '#shared/programs/canon'
import { opencodeId, opencodeStamp } from '#shared/programs/harness'
import { Tally } from '../fields.ts'
import { flatten, lossesOf } from './flatten.ts'

/** The beginning of a conversation that has no times. */
const ID_EPOCH = 1_700_000_000_000
const HANDSHAKE_COUNTER = 4094
const STUB_COUNTER = 4095

/** A message for OpenCode, whichever its version. */
export interface Entry {
  id: string
  role: 'user' | 'assistant'
  time: number
  text: string
  synthetic: boolean
  /** of an answer: the prompt before it */
  parentId?: string
}

export interface EntryOptions {
  sessionId: string
  /** the first message that OpenCode does not hold yet */
  from?: number
  handshake?: string
}

export const seedBytes = (seed: string): Buffer => createHash('sha1').update(seed).digest()

export const derivedId = (prefix: string, time: number, counter: number, seed: string): string =>
  opencodeId(prefix, opencodeStamp(time, counter), seedBytes(seed))

export function entriesOf({ messages, meta }: CanonSession, { sessionId, from = 0, handshake = '' }: EntryOptions) {
  const start = Math.max(1, Math.floor(messages[0]?.ts || meta.createdAt || ID_EPOCH))
  const entries: Entry[] = []
  const lost = new Tally()
  let lastUserId: string | undefined
  let lastMessageId: string | undefined

  function insert(text: string, before: number, counter: number, seed: string) {
    const time = Math.max(start, before - 1)
    lastUserId = derivedId('msg', time, counter, `${sessionId}|${seed}`)
    entries.push({ id: lastUserId, role: 'user', time, text, synthetic: true })
  }
  function greet(before: number) {
    if (handshake.trim()) insert(handshake.trim(), before, HANDSHAKE_COUNTER, `handshake|${handshake.length}`)
  }

  // OpenCode orders messages by their times, so these only rise.
  let time = start
  for (const [at, message] of messages.entries()) {
    time = Math.max(Math.floor(message.ts ?? 0), time + 1)
    for (const [part, { role, text }] of flatten(message, at < from ? new Tally() : lost).entries()) {
      if (part > 0) time++
      const id = derivedId('msg', time, at, `${sessionId}|${message.id}${part > 0 ? `|${part}` : ''}`)
      if (at >= from) {
        if (entries.length === 0) greet(time)
        // Every answer must point at a prompt.
        if (role === 'assistant' && !lastUserId) insert('(перенесённая беседа)', time, STUB_COUNTER, 'stub-user')
        const synthetic = Boolean(message.synthetic || message.handoff)
        entries.push({ id, role, time, text, synthetic, parentId: lastUserId })
      }
      if (role === 'user') lastUserId = id
      lastMessageId = id
    }
  }
  if (entries.length === 0) greet(start)
  return { entries, start, warnings: lossesOf(lost), lastMessageId: entries.at(-1)?.id ?? lastMessageId }
}
