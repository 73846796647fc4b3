import { expect, test, vi } from 'vitest'
import { replyToAgent } from './notice-reply.ts'

test('a reply wakes its agent, and waits until it can read', async () => {
  const submitPrompt = vi.fn(async () => true)
  const prompts = { submitPrompt, takeSubmitRefusal: () => undefined }
  const sendText = () => true
  const notices = { showFinishNotice: vi.fn() }
  for (const slept of [true, false]) {
    await replyToAgent({ prompts, wakeAndWait: async () => slept, sendText, notices }, 'p', 'да')
    expect(submitPrompt).toHaveBeenLastCalledWith('p', 'да', sendText, { skipWait: !slept })
  }
})

test('a reply that no agent takes comes back as a card with its text', async () => {
  const submitPrompt = vi.fn(async () => true)
  const prompts = { submitPrompt, takeSubmitRefusal: () => 'программа агента завершилась' }
  const showFinishNotice = vi.fn()
  const wakeAndWait = async () => false
  const deps = { prompts, wakeAndWait, sendText: () => true, notices: { showFinishNotice } }
  await replyToAgent(deps, 'p', 'rm -r build')
  expect(showFinishNotice).not.toHaveBeenCalled()
  submitPrompt.mockResolvedValue(false)
  await replyToAgent(deps, 'p', 'rm -r build')
  const text = 'программа агента завершилась\n\nrm -r build'
  expect(showFinishNotice).toHaveBeenCalledWith(expect.objectContaining({ paneId: 'p', text, force: true }))
})
