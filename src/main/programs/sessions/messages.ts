// What the readers and writers of all programs do alike with the messages of a conversation.

import { forEachPaced } from '#main/base/timing'
import { onlyObjects } from '#shared/base'
import {
  type CanonBlock,
  type CanonMessage,
  type CanonRole,
  type CanonSession,
  isHandshake,
  messageFingerprint,
  messageId,
  type OpenToolCall,
  type ToolCallBlock,
  toolCallArguments,
} from '#shared/programs/canon'
import type { ProviderId } from '#shared/programs/sessions'
import { type Json, known } from './fields.ts'

export const IMAGE_PLACEHOLDER = '[изображение]'
const INPUT_PREVIEW_CHARS = 200

export function readMessage(read: Pick<CanonMessage, 'role' | 'seq' | 'ts' | 'blocks' | 'origin'>): CanonMessage {
  const { role, seq, ts } = read
  const origin = known(read.origin)
  const blocks: CanonBlock[] = read.blocks.length > 0 ? read.blocks : [{ type: 'text', text: '' }]
  // The content counts only where the program gives no id.
  const id = messageId(origin, seq, origin.nativeId ? '' : messageFingerprint(role, blocks))
  // An answer or a tool's output that quotes a hand-off text is part of the conversation.
  const handoff = role === 'user' && blocks[0]?.type === 'text' && isHandshake(blocks[0].text)
  return known({ id, role, seq, ts, blocks, origin, handoff: handoff || undefined })
}

const textsOf = (blocks: readonly CanonBlock[]): string[] =>
  blocks.flatMap((block) => (block.type === 'text' ? [block.text] : []))

/** What was still open in a session: its calls without a result, and the prompts that waited. */
export async function pendingOf(
  messages: readonly CanonMessage[],
  { queued = [], preview = toolCallArguments }: { queued?: string[]; preview?: (call: ToolCallBlock) => string } = {},
): Promise<CanonSession['pending']> {
  const calls: ToolCallBlock[] = []
  const answered = new Set<string>()
  await forEachPaced(messages, ({ blocks }) => {
    for (const block of blocks) {
      if (block.type === 'tool_call') calls.push(block)
      if (block.type === 'tool_result') answered.add(block.callId)
    }
  })
  const openToolCalls: OpenToolCall[] = []
  await forEachPaced(calls, (call) => {
    const { callId, name } = call
    if (!answered.has(callId))
      openToolCalls.push({ callId, name, inputPreview: preview(call).slice(0, INPUT_PREVIEW_CHARS) })
  })
  return { openToolCalls, queuedUserMessages: queued }
}

/** The program's own records of a message, as long as they still say what the message says. */
export function ownRecords({ origin, synthetic, blocks }: CanonMessage, provider: ProviderId): Json[] {
  const changed = synthetic || blocks.some((block) => block.type === 'tool_result' && block.truncated)
  return origin.provider === provider && !changed ? onlyObjects(origin.raw) : []
}

/** Notes of a program are nobody's words, in whosever name it records them. */
export const roleOf = (role: CanonRole, blocks: readonly CanonBlock[]): CanonRole =>
  blocks.length > 0 && blocks.every(({ type }) => type === 'system_note') ? 'system' : role

/** What a program told its own model. Another program gets nothing of it, so it would arrive as an empty prompt. */
export const isProgramNote = ({ role, blocks }: CanonMessage): boolean =>
  role === 'system' && blocks.every(({ type }) => type === 'system_note' || type === 'raw')

/** What the user wrote himself, message by message. */
export function* promptsOf(messages: Iterable<CanonMessage>): Generator<string[]> {
  for (const { role, handoff, blocks } of messages) {
    const texts = role === 'user' && !handoff ? textsOf(blocks) : []
    if (texts.length > 0) yield texts
  }
}

/** The first prompt that makes a title. */
export function titleFrom(messages: readonly CanonMessage[], clean: (prompt: string) => string): string {
  for (const texts of promptsOf(messages)) {
    const title = clean(texts.join(' '))
    if (title) return title
  }
  return ''
}
