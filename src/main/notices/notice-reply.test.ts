import { expect, test, vi } from 'vitest'
import { replyToAgent } from './notice-reply.ts'

test('a reply that no agent takes comes back as a card with its text', async () => {
  const submitPrompt = vi.fn(async () => true)
  const prompts = { submitPrompt, takeSubmitRefusal: () => 'программа агента завершилась' }
  const showFinishNotice = vi.fn()
  const deps = { prompts, sendText: () => true, notices: { showFinishNotice } }
  await replyToAgent(deps, 'p', 'rm -r build')
  expect(showFinishNotice).not.toHaveBeenCalled()
  submitPrompt.mockResolvedValue(false)
  await replyToAgent(deps, 'p', 'rm -r build')
  const text = 'программа агента завершилась\n\nrm -r build'
  expect(showFinishNotice).toHaveBeenCalledWith(expect.objectContaining({ paneId: 'p', text, force: true }))
})
