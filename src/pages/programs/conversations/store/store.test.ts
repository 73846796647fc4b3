// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { ConversationLink, SessionList } from '#shared/programs/conversations'
import { watchSessions } from './events.ts'
import { invalidateSessions, loadSessions, paneRootsOf, readSessionPrefs } from './lists.ts'
import { syncConversation } from './operations.ts'
import { useSessionStore } from './store.ts'

const SCOPE = { root: '/app' }
const KEY = '/app|here'
const LIST: SessionList = { exists: true, degraded: false, sessions: [], hidden: { background: 2 } }
const state = useSessionStore.getState

beforeEach(() => {
  vi.useFakeTimers()
  useSessionStore.setState(useSessionStore.getInitialState(), true)
})
afterEach(() => vi.useRealTimers())

test('a list is asked for once, reused while it is young, and kept when a load fails', async () => {
  const sessionList = vi.fn(async () => LIST)
  fakeBridge({ sessionList })
  await Promise.all([loadSessions(SCOPE), loadSessions(SCOPE, true)])
  vi.advanceTimersByTime(3000)
  await loadSessions(SCOPE)
  expect(sessionList).toHaveBeenCalledTimes(1)

  vi.advanceTimersByTime(1000)
  sessionList.mockRejectedValueOnce(new Error('нет связи'))
  await loadSessions(SCOPE)
  expect(state()).toMatchObject({ lists: { [KEY]: { hiddenBackground: 2 } }, listError: { [KEY]: 'нет связи' } })
  await loadSessions(SCOPE)
  expect([state().listError, state().listLoading]).toEqual([{}, {}])
})

test('a list that was on its way when something changed is asked for again', async () => {
  const sessionList = vi.fn(async () => ({ ...LIST, exists: false })).mockResolvedValueOnce(LIST)
  fakeBridge({ sessionList })
  void loadSessions(SCOPE)
  invalidateSessions(true)
  await loadSessions(SCOPE)
  expect(state().lists[KEY]?.exists).toBe(false)
})

test('a page without a list shows the last one until its own is there', async () => {
  const lists = [{ ...LIST, degraded: true }, LIST]
  let answer = () => {}
  const listed = new Promise<void>((resolve) => {
    answer = resolve
  })
  const sessionLastList = vi.fn(async () => lists[0]!)
  fakeBridge({ sessionLastList, sessionList: () => listed.then(() => lists[1]!) })
  const loaded = loadSessions(SCOPE)
  await vi.waitFor(() => expect(state().lists[KEY]).toMatchObject({ degraded: true, at: 0 }))
  expect(state().listLoading).toEqual({ [KEY]: true })
  answer()
  await loaded
  expect(state().lists[KEY]?.degraded).toBe(false)
  await loadSessions(SCOPE, true)
  expect(sessionLastList).toHaveBeenCalledTimes(1)
})

test('a conversation is busy until its last operation has ended, however that ends', async () => {
  const rejections: ((error: Error) => void)[] = []
  fakeBridge({ sessionSync: () => new Promise((_, reject) => rejections.push(reject)) })
  const [first, second] = [syncConversation('c'), syncConversation('c')]
  rejections[0]!(new Error('диск'))
  expect(await first).toMatchObject({ ok: false, error: 'диск' })
  expect(state().busyIds).toEqual({ c: 1 })
  rejections[1]!(new Error('диск'))
  await second
  expect(state().busyIds).toEqual({})
})

test("the links of the agents' panes are at hand, and are read anew when the registry says so", async () => {
  const sessionLinks = vi.fn(async (conversationId: string) => ({ conversationId }) as ConversationLink | null)
  const bridge = fakeBridge({ sessionLinks })
  const end = watchSessions()
  const panes = [pane('a', { agent: 'codex', conversationId: 'c1' }), pane('b', { conversationId: 'c2' })]
  useStore.setState({ workspaces: [workspace('w', panes)] })
  await vi.runAllTimersAsync()
  expect(Object.keys(state().links)).toEqual(['c1'])

  sessionLinks.mockResolvedValue(null)
  bridge.emit('onSessionChanged', null)
  await vi.runAllTimersAsync()
  expect([state().links, state().listsEpoch, sessionLinks.mock.calls.length]).toEqual([{}, 1, 2])

  const progress = { conversationId: 'c1', done: 3, total: 3, phase: 'write' } as const
  bridge.emit('onSessionProgress', progress)
  bridge.emit('onSessionProgress', { ...progress, done: 1 })
  await vi.runAllTimersAsync()
  expect(state().progress?.done).toBe(1)
  bridge.emit('onSessionProgress', progress)
  await vi.runAllTimersAsync()
  expect(state().progress).toBeUndefined()
  end()
})

test('the further folders of a workspace, each once', () => {
  const folders = ['c:/work/app/', 'C:\\Work\\App\\web', undefined, 'C:\\Work\\App\\api', 'c:/work/app/web']
  const panes = folders.map((cwd, at) => pane(`p${at}`, { cwd }))
  expect(paneRootsOf(workspace('w', panes, { root: 'C:\\Work\\App' }))).toEqual([folders[3], folders[1]])
})

test.each(['{', 'null', '{"onlyHere":0,"background":1,"filter":2}'])('preferences %s read as the defaults', (text) => {
  localStorage.setItem('yelto.sessions.prefs', text)
  expect(readSessionPrefs()).toEqual({ onlyHere: true, background: false, filter: 'all' })
})
