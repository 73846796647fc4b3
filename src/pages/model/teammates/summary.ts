import type { ChatMeta } from '#shared/programs/chats'

/** What an agent's chats say of it. */
export interface AgentSummary {
  /** Numbers of chats. */
  working: number
  needsYou: number
  unread: number
  /** Of the chat that changed last. */
  lastText: string
  lastAt: number
  status: 'needs_you' | 'working' | 'error' | 'idle'
}

export function summarizeAgent(chats: readonly ChatMeta[]): AgentSummary {
  const count = (is: (chat: ChatMeta) => boolean) => chats.filter(is).length
  const working = count(({ status }) => status === 'working')
  const needsYou = count(({ status }) => status === 'needs_you')
  let last: ChatMeta | undefined
  for (const chat of chats) if (chat.updatedAt > (last?.updatedAt ?? 0)) last = chat
  return {
    working,
    needsYou,
    unread: count(({ unread }) => !!unread),
    lastText: last?.lastText ?? '',
    lastAt: last?.updatedAt ?? 0,
    // A failure is over once the agent has done something else.
    status: (needsYou && 'needs_you') || (working && 'working') || (last?.status === 'error' && 'error') || 'idle',
  }
}
