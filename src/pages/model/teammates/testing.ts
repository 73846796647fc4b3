import { vi } from 'vitest'
import { thread } from '#pages/model/chats/testing'
import type { ChatMeta } from '#shared/programs/chats'
import type { TeammateAgent } from '#shared/team/teammates'
// Compiled with the test's file: on a busy machine that takes longer than one test may.
import './index.ts'

export const agent = (id: string, more: Partial<TeammateAgent> = {}): TeammateAgent => ({
  id,
  name: id,
  face: { shape: 'round', color: '#5c8fff', eyes: 'dots' },
  engine: 'claude',
  brief: 'Проверяет релизы',
  home: `/agents/${id}/home`,
  places: [],
  access: 'edits',
  memoryBudgetTokens: 4000,
  canMessageAgents: true,
  canRunRoutines: true,
  writeSkills: true,
  createdAt: 1,
  updatedAt: 1,
  ...more,
})

export const agentChat = (id: string, agentId: string, more: Partial<ChatMeta> = {}): ChatMeta =>
  thread(id, { kind: 'agent', agentId, updatedAt: 5, ...more })

/** The stores as a page has them at its start. */
export async function freshAgents() {
  vi.resetModules()
  const { useChatMetas } = await import('#pages/model/chats')
  return { ...(await import('./index.ts')), useChatMetas }
}
