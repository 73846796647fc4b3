import { expect, test, vi } from 'vitest'
import { createCodexScreen } from './codex-screen.ts'

const FAILED = ['■ stream disconnected before completion: error sending request', '', '› ', '', '  ? for shortcuts']
const STOPPED = [
  '■ Conversation interrupted - use /feedback if something went wrong',
  '',
  '› ',
  '',
  '  ? for shortcuts',
]
const WORKING = ['• Working (1s • esc to interrupt)', '', '› ', '', '  ? for shortcuts']

test.each([
  ['network failure', FAILED, 'onNetFailure'],
  ['stop', STOPPED, 'onStopped'],
] as const)('a %s is reported once until Codex works again, and never from old output', (_what, rows, report) => {
  const told = { onNetFailure: vi.fn(), onStopped: vi.fn() }
  const { screen } = createCodexScreen({ onStatus() {}, onTitle() {}, onSession() {}, ...told })
  screen('t1', rows, false)
  expect(told[report]).not.toHaveBeenCalled()
  screen('t1', rows, true)
  screen('t1', rows, true)
  expect(told[report]).toHaveBeenCalledTimes(1)
  screen('t1', WORKING, true)
  screen('t1', rows, true)
  expect(told[report]).toHaveBeenCalledTimes(2)
})
