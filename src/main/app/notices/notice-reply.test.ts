import { expect, test, vi } from 'vitest'
import { replyToAgent } from './notice-reply.ts'

test('a reply that the agent does not take comes back as a card with the reason', async () => {
  const showFinishNotice = vi.fn()
  const submit = vi.fn(async () => ({ ok: false as const, reason: 'программа агента завершилась' }))
  await replyToAgent({ paneHands: { submit }, notices: { showFinishNotice } }, 'p', 'да\nи тесты')
  // A shell would run the reply as a command.
  expect(submit).toHaveBeenCalledWith('p', 'да\nи тесты', { skipWait: true, forAgent: true })
  const text = 'программа агента завершилась\n\nда\nи тесты'
  expect(showFinishNotice).toHaveBeenCalledWith(expect.objectContaining({ paneId: 'p', text, sticky: true }))
})
