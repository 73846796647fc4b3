import { vi } from 'vitest'
import type { ChatEvent, ChatEventBody, ChatMeta } from '#shared/programs/chats'
// Compiled with the test's file: on a busy machine that takes longer than one test may.
import './index.ts'

export const thread = (id: string, extra: Partial<ChatMeta> = {}): ChatMeta => ({
  id,
  kind: 'thread',
  cwd: '/shop',
  engine: 'claude',
  title: id,
  status: 'idle',
  createdAt: 1,
  updatedAt: 1,
  ...extra,
})

export const stamped = (body: ChatEventBody, ts = 1, chatId = 'c'): ChatEvent => ({ ...body, chatId, ts })

/** The stores as a page has them at its start. */
export function freshStores() {
  vi.resetModules()
  return import('./index.ts')
}
