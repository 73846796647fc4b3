import { expect, test, vi } from 'vitest'
import { replyToAgent } from './notice-reply.ts'
import type { Panes } from './panes.ts'

test('a reply that no agent takes comes back as a card with its text', async () => {
  const submitPrompt = vi.fn(async () => true)
  const prompts = { submitPrompt, takeSubmitRefusal: () => 'программа агента завершилась' }
  const panes = { control: { prompts }, backend: () => ({}) } as unknown as Panes
  const showFinishNotice = vi.fn()
  await replyToAgent(panes, { showFinishNotice }, 'p', 'rm -r build')
  expect(showFinishNotice).not.toHaveBeenCalled()
  submitPrompt.mockResolvedValue(false)
  await replyToAgent(panes, { showFinishNotice }, 'p', 'rm -r build')
  const text = 'программа агента завершилась\n\nrm -r build'
  expect(showFinishNotice).toHaveBeenCalledWith(expect.objectContaining({ paneId: 'p', text, force: true }))
})
