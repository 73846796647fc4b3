// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import type { AgentAnswer, AgentCommandUnderWay, AgentPlan } from '#shared/assistant'

const KEY = 'yelto.yeltChats'
const plan: AgentPlan = {
  planId: 'p',
  source: 'brain',
  confidence: 1,
  summary: 'Задача',
  actions: [],
  needsConfirm: false,
}
const agentPlan: AgentPlan = { ...plan, mode: 'agent' }

const refusal: AgentAnswer = { error: 'не вышло', code: 'internal' }
let underWay: AgentCommandUnderWay | null
const yeltUnderWay = vi.fn(async (_wait: boolean) => underWay)

/** The module of another page, over the same storage. */
async function openWindow(fragment = '') {
  vi.resetModules()
  location.hash = fragment
  const { useYeltChat } = await import('./store.ts')
  const state = useYeltChat.getState
  return {
    state,
    /** Without the answers. */
    commands: () =>
      state().chats.map(({ messages }) => messages.flatMap((one) => (one.kind === 'user' ? one.text : []))),
  }
}

/** What one window writes, the others hear of. */
async function settle() {
  await vi.advanceTimersByTimeAsync(300)
  dispatchEvent(new StorageEvent('storage', { key: KEY }))
  await vi.advanceTimersByTimeAsync(300)
}

const listening = vi.spyOn(globalThis, 'addEventListener')

beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
  sessionStorage.clear()
  underWay = null
  fakeBridge({ yeltSubmit: async () => refusal, yeltUnderWay })
})
afterEach(() => {
  // The windows of a test close with it.
  for (const [type, listener] of listening.mock.calls) removeEventListener(type, listener as EventListener)
  listening.mockClear()
  location.hash = ''
  vi.useRealTimers()
})

test.each([
  ['', ['раз', 'приложение перезапущено — команда прервалась. Если она ещё нужна, повторите её']],
  ['popout=w', ['раз']],
])(
  'a command with which the application has ended is told of once, in the main window (%s)',
  async (fragment, said) => {
    const before = await openWindow()
    fakeBridge({ yeltUnderWay, yeltSubmit: () => new Promise(() => {}) })
    void before.state().submit('раз')
    dispatchEvent(new Event('pagehide'))
    sessionStorage.clear()
    const { state } = await openWindow(fragment)
    for (let time = 0; time < 2; time++) await state().resume()
    expect(state().chats[0]?.messages.map((message) => 'text' in message && message.text)).toEqual(said)
  },
)

test('every window adds to the chats of all', async () => {
  const main = await openWindow()
  const popout = await openWindow('#popout=w')
  // What they write at the same moment may even get the same numbers.
  const random = vi.spyOn(Math, 'random').mockReturnValue(0.5)
  await Promise.all([main.state().submit('раз'), popout.state().submit('два')])
  random.mockRestore()
  await settle()
  for (const { commands } of [main, popout]) expect(commands().flat().sort()).toEqual(['два', 'раз'])

  // Of two that write at the same moment, the later knows nothing of the other's words.
  const { chats, ...rest } = JSON.parse(localStorage.getItem(KEY) ?? '')
  localStorage.setItem(KEY, JSON.stringify({ ...rest, chats: chats.slice(1) }))
  await settle()
  expect((await openWindow()).commands().flat().sort()).toEqual(['два', 'раз'])
})

test('a chat that one window deletes comes back from no other', async () => {
  const main = await openWindow()
  await main.state().submit('раз')
  await settle()
  const popout = await openWindow('#popout=w')
  expect(popout.commands()).toEqual([['раз']])
  main.state().deleteChat(main.state().activeChatId)
  await settle()
  await popout.state().submit('два')
  await settle()
  for (const { commands } of [main, popout]) expect(commands().flat()).toEqual(['два'])
})

test('a pane that is handed work is marked in the window that shows it, wherever the command was given', async () => {
  const popout = await openWindow('#popout=w')
  const { useTouchedPane } = await import('#pages/model/pane-runtime')
  const step = { planId: 'of another window', phase: 'step', step: 1, total: 1, text: 'Сказал', paneId: 'p1' } as const
  popout.state().onEvent({ ...step, say: true })
  expect(useTouchedPane.getState().paneId).toBeUndefined()
  popout.state().onEvent(step)
  expect(useTouchedPane.getState().paneId).toBe('p1')
  expect(popout.state().chats[0]?.messages).toEqual([])
})

test.each<[name: string, command: Partial<AgentCommandUnderWay>, run: object, said: string[]]>([
  ['is at work', { answer: { plan: agentPlan }, state: 'works' }, { busy: true, planId: 'p' }, ['раз']],
  [
    'waits for the user',
    { answer: { plan: { ...plan, needsConfirm: true } }, state: 'waits' },
    { busy: false, awaitingConfirm: true },
    ['раз'],
  ],
  [
    'has ended meanwhile',
    { answer: { plan: agentPlan }, state: { planId: 'p', ok: true, panes: [], report: ['Сделано'], finishedAt: 1 } },
    { busy: false, done: true },
    ['раз', 'Сделано'],
  ],
])('a page that is loaded anew finds the command that %s', async (_name, command, run, said) => {
  const before = await openWindow()
  fakeBridge({ yeltUnderWay, yeltSubmit: () => new Promise(() => {}) })
  const givenAt = Date.now()
  void before.state().submit('раз')
  dispatchEvent(new Event('pagehide'))

  underWay = { chatId: before.state().activeChatId, givenAt, ...command }
  const after = await openWindow()
  await after.state().resume()
  expect(after.state().run).toMatchObject(run)
  const texts = () => after.state().chats[0]?.messages.flatMap((one) => ('text' in one ? [one.text] : []))
  expect(texts()).toEqual(said)
  await after.state().resume()
  expect(texts()).toEqual(said)
})
