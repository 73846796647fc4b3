import { expect, onTestFinished, test, vi } from 'vitest'
import type { ChatEvent, ChatMeta } from '#shared/programs/chats'
import { UnattendedRequests } from './unattended.ts'

test('a routine’s question is refused after half an hour without an answer, in which a sleep of the machine counts little', () => {
  onTestFinished(() => void vi.useRealTimers())
  vi.useFakeTimers()
  const respond = vi.fn()
  const requests = new UnattendedRequests(respond)
  const follow = (event: object) => requests.follow({ chatId: 'c', ...event } as ChatEvent, {} as ChatMeta)
  follow({ type: 'turn.start', source: 'routine' })
  for (const requestId of ['answered', 'open']) follow({ type: 'permission.request', requestId })
  follow({ type: 'permission.resolved', requestId: 'answered' })
  // After a sleep, however long it was, a timer that came due meanwhile fires at once.
  vi.advanceTimersToNextTimer()
  vi.advanceTimersByTime(29 * 60_000)
  expect([respond.mock.calls, requests.hasRefused('c')]).toEqual([[], false])
  vi.advanceTimersByTime(60_000)
  expect(respond.mock.calls).toEqual([['c', 'open', expect.objectContaining({ behavior: 'deny' })]])
  expect(requests.hasRefused('c')).toBe(true)
})
