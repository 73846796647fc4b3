import { expect, test, vi } from 'vitest'
import { createCodexScreen } from './codex-screen.ts'

const FAILED = ['■ stream disconnected before completion: error sending request', '', '› ', '', '  ? for shortcuts']
const WORKING = ['• Working (1s • esc to interrupt)', '', '› ', '', '  ? for shortcuts']

test('a network failure is reported once until Codex works again, and never from old output', () => {
  const onNetFailure = vi.fn()
  const { screen } = createCodexScreen({ onStatus() {}, onTitle() {}, onSession() {}, onNetFailure })
  screen('t1', FAILED, false)
  expect(onNetFailure).not.toHaveBeenCalled()
  screen('t1', FAILED, true)
  screen('t1', FAILED, true)
  expect(onNetFailure).toHaveBeenCalledTimes(1)
  screen('t1', WORKING, true)
  screen('t1', FAILED, true)
  expect(onNetFailure).toHaveBeenCalledTimes(2)
})
