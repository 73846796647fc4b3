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

const deps = {
  onStatus() {},
  onTitle() {},
  onSession() {},
  onNetFailure() {},
  onStopped() {},
  isHelper: async () => false,
}

test.each([
  ['network failure', FAILED, 'onNetFailure'],
  ['stop', STOPPED, 'onStopped'],
] as const)('a %s is reported once until Codex works again, and never from old output', (_what, rows, report) => {
  const told = { onNetFailure: vi.fn(), onStopped: vi.fn() }
  const { screen } = createCodexScreen({ ...deps, ...told })
  screen('t1', rows, false)
  expect(told[report]).not.toHaveBeenCalled()
  screen('t1', rows, true)
  screen('t1', rows, true)
  expect(told[report]).toHaveBeenCalledTimes(1)
  screen('t1', WORKING, true)
  screen('t1', rows, true)
  expect(told[report]).toHaveBeenCalledTimes(2)
})

test.each([
  '• Starting MCP servers (0/2): context7, playwright (0s • esc to interrupt)',
  '◦ Booting MCP server: context7 (1m 05s • esc to interrupt)',
])('Codex that starts its servers is not at work yet: %s', (row) => {
  const onStatus = vi.fn()
  const { screen } = createCodexScreen({ ...deps, onStatus })
  const [, ...below] = WORKING
  screen('t1', [row, ...below], true)
  expect(onStatus).not.toHaveBeenCalled()
  screen('t1', ['• Starting MCP servers takes long.', '', ...WORKING], true)
  expect(onStatus.mock.calls).toEqual([['t1', 'working']])
})

test('a look at a helper leaves the pane in its own session, which gets no keys meanwhile', async () => {
  const [own, helper, next] = ['2c', '2d', '2e'].map((end) => `01a2c979-dc79-7441-bdbd-6411d44317${end}`)
  const onSession = vi.fn()
  const { title, sessionRef, showsOther, spawned } = createCodexScreen({
    ...deps,
    onSession,
    isHelper: async (_pane, ref) => ref === helper,
  })
  for (const shown of [own, helper, own, next]) {
    title('t1', `Codex | ${shown}`)
    await Promise.resolve()
    await vi.waitFor(() => expect(sessionRef('t1')).toBe(shown === helper ? own : shown))
    expect(showsOther('t1')).toBe(shown === helper)
  }
  title('t1', `Codex | ${helper}`)
  expect(showsOther('t1')).toBe(true)
  spawned('t1')
  expect(showsOther('t1')).toBe(false)
  expect(onSession.mock.calls).toEqual([
    ['t1', own],
    ['t1', next],
  ])
})
