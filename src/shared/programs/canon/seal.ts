import { messageFingerprint, messageId } from './ids.ts'
import { renumber } from './messages.ts'
import type { CanonMessage, CanonSession, ToolCallBlock, ToolResultBlock } from './types.ts'

const SEAL_RESULT_TEXT = '[перенос: вызов инструмента не успел вернуть результат]'

function sealFor(message: CanonMessage, calls: readonly ToolCallBlock[]): CanonMessage {
  const blocks = calls.map(
    ({ callId, nativeCallId, name }): ToolResultBlock => ({
      type: 'tool_result',
      callId,
      nativeCallId,
      name,
      text: SEAL_RESULT_TEXT,
      isError: true,
    }),
  )
  const { provider, sessionId } = message.origin
  const origin = { provider, sessionId, nativeId: `yelto-seal:${calls.map(({ callId }) => callId).join(',')}` }
  const seq = message.seq + 1
  const id = messageId(origin, seq, messageFingerprint('tool', blocks))
  return { id, role: 'tool', seq, ts: message.ts, blocks, origin, synthetic: true }
}

/** Gives every tool call an answer: model services refuse a history in which one has none. */
export function sealOpenToolCalls(session: CanonSession): CanonSession {
  const lastResultAt = new Map<string, number>()
  session.messages.forEach(({ blocks }, position) => {
    for (const block of blocks) if (block.type === 'tool_result') lastResultAt.set(block.callId, position)
  })

  const sealed = new Set<string>()
  const messages: CanonMessage[] = []
  session.messages.forEach((message, position) => {
    messages.push(message)
    const open: ToolCallBlock[] = []
    for (const block of message.blocks) {
      if (block.type !== 'tool_call' || sealed.has(block.callId)) continue
      if ((lastResultAt.get(block.callId) ?? -1) >= position) continue
      sealed.add(block.callId)
      open.push(block)
    }
    if (open.length > 0) messages.push(sealFor(message, open))
  })
  if (sealed.size === 0) return session

  const warnings = [...session.report.warnings, `незакрытых вызовов закрыто заглушкой: ${sealed.size}`]
  return { ...session, messages: renumber(messages), report: { ...session.report, warnings } }
}
