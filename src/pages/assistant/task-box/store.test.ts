import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import type { WorkspaceAgentEntry, WorkspaceAgentView } from '#shared/assistant'
import { lastLine, useWsAgent, wsSlot } from './store.ts'

const entry = (id: string, more: object = {}) =>
  ({ id, at: 1, kind: 'reply', text: id, ...more }) as WorkspaceAgentEntry
const slot = () => wsSlot(useWsAgent.getState(), 'w')

beforeEach(() => useWsAgent.setState({ byWs: {}, open: {} }))

test('what was pushed before the first answer stays behind it', async () => {
  let answer: (view: WorkspaceAgentView) => void = () => {}
  const yeltWsGet = vi.fn(() => new Promise<WorkspaceAgentView>((resolve) => (answer = resolve)))
  fakeBridge({ yeltWsGet, onYeltWs: () => () => {} })
  const { ensure, onEvent } = useWsAgent.getState()
  ensure('w')
  ensure('w')
  onEvent({ workspaceId: 'w', entry: entry('b') })
  answer({ workspaceId: 'w', log: [entry('a'), entry('b')], mode: 'agent', busy: false } as never)
  await vi.waitFor(() => expect(slot().log.map(({ id }) => id)).toEqual(['a', 'b']))
  expect(yeltWsGet).toHaveBeenCalledOnce()
  expect(slot().status?.mode).toBe('agent')
})

test('only news that nobody saw is counted, and a changed entry keeps its place', () => {
  const { onEvent, setOpen } = useWsAgent.getState()
  for (const kind of ['user', 'note', 'reply', 'error']) onEvent({ workspaceId: 'w', entry: entry(kind, { kind }) })
  onEvent({ workspaceId: 'w', entry: entry('reply', { text: 'иначе' }) })
  expect(slot().unseen).toBe(2)
  expect(slot().log.map(({ text }) => text)).toEqual(['user', 'note', 'иначе', 'error'])
  setOpen('w', true)
  onEvent({ workspaceId: 'w', entry: entry('e') })
  expect(slot().unseen).toBe(0)
})

test('a task that fails after its pane was waited for counts as news once more', () => {
  const { onEvent, setOpen } = useWsAgent.getState()
  onEvent({ workspaceId: 'w', entry: entry('r', { kind: 'route', state: 'sending' }) })
  setOpen('w', true)
  setOpen('w', false)
  onEvent({ workspaceId: 'w', entry: entry('r', { kind: 'route', state: 'failed' }) })
  expect(slot().unseen).toBe(1)
})

test.each([
  [{ kind: 'route', title: 'Т', state: 'sending' }, 'отдаю → «Т»'],
  [{ kind: 'route', title: 'Т', state: 'failed' }, '«Т»: не доставлено'],
  [{ kind: 'result', title: 'Т', text: 'раз\n два' }, '«Т» ответил: раз два'],
])('the line for %j', (last, text) => {
  expect(lastLine([entry('a', last), entry('b', { kind: 'user' })])?.text).toBe(text)
})
