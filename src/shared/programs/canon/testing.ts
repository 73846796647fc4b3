import {
  type CanonBlock,
  type CanonMessage,
  type CanonRole,
  type CanonSession,
  emptyPending,
  emptyReport,
  YELTO_SESSION_SCHEMA,
} from './types.ts'

/** A text stands for a block of it. */
export const messageOf = (id: string, role: CanonRole, ...blocks: (CanonBlock | string)[]): CanonMessage => ({
  id,
  role,
  seq: 0,
  blocks: blocks.map((block) => (typeof block === 'string' ? { type: 'text', text: block } : block)),
  origin: { provider: 'claude', sessionId: 's' },
})

export const callOf = (callId: string, input: unknown = {}): CanonBlock => ({
  type: 'tool_call',
  callId,
  name: 'Bash',
  input,
})

export const resultOf = (callId: string, text = 'ok'): CanonBlock => ({ type: 'tool_result', callId, text })

export const sessionOf = (messages: CanonMessage[], more: Partial<CanonSession> = {}): CanonSession => ({
  schema: YELTO_SESSION_SCHEMA,
  conversationId: 'c_00000001',
  meta: { sourceProvider: 'claude', sourceSessionId: 's', cwd: '/shop', title: 'Вход', updatedAt: 0 },
  messages,
  pending: emptyPending(),
  report: emptyReport(),
  ...more,
})
