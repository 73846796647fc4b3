// @vitest-environment happy-dom

import { act, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Yelto } from '#bridge'
import { fakeBridge } from '#bridge/testing'
import type { ChatEvent, ChatMeta, ChatSendInput, ChatSendResult, LoadedChat } from '#shared/programs/chats'
import { freshStores, stamped, thread } from './testing.ts'

const start = (turnId: string, ts = 1) => stamped({ type: 'turn.start', turnId, text: 'вопрос' }, ts)
const piece = (text: string, ts: number) => stamped({ type: 'text.delta', turnId: 't', msgId: 'm', text }, ts)
const final = (text: string, ts: number) => stamped({ type: 'text.final', turnId: 't', msgId: 'm', text }, ts)
const journal = (events: ChatEvent[]): LoadedChat => ({ meta: thread('c'), events, truncated: false, live: true })

/** A request that the test answers when it likes. */
function held<T>() {
  const answers: { resolve(value: T): void; reject(error: Error): void }[] = []
  return { answers, ask: () => new Promise<T>((resolve, reject) => answers.push({ resolve, reject })) }
}

let stores: Awaited<ReturnType<typeof freshStores>>
/** Ends what the page of `restart` shares. */
let endPage = () => {}
const sessions = () => stores.useChatSessions.getState()
const threads = () => stores.useThreads.getState()

beforeEach(async () => {
  localStorage.clear()
  sessionStorage.clear()
  profile.clear()
  stores = await freshStores()
  vi.useFakeTimers()
})
afterEach(() => {
  endPage()
  endPage = () => {}
  vi.useRealTimers()
})

test('the events of 16 ms are one update, and a chat that nobody opened keeps eight turns', async () => {
  const bridge = fakeBridge({ chatLoad: async () => journal([]) })
  // A covered window: no picture comes.
  const pictures = vi.spyOn(globalThis, 'requestAnimationFrame').mockReturnValue(0)
  stores.initChatEvents()
  stores.initChatEvents()
  const updates = vi.fn()
  stores.useChatSessions.subscribe(updates)
  for (let turn = 1; turn <= 9; turn++) {
    bridge.emit('onChatEvent', start(`t${turn}`))
    vi.advanceTimersByTime(1)
  }
  expect(updates).not.toHaveBeenCalled()
  vi.advanceTimersByTime(7)
  pictures.mockRestore()
  expect([updates.mock.calls.length, bridge.listenerCount('onChatEvent')]).toEqual([1, 1])
  expect(sessions().views.c?.turns.map(({ id }) => id)).toEqual([2, 3, 4, 5, 6, 7, 8, 9].map((n) => `t${n}`))

  await sessions().open('c')
  sessions().applyMany(Array.from({ length: 401 }, (_, turn) => start(`t${turn}`)))
  expect(sessions().views.c?.turns).toHaveLength(400)
})

test('a long chat can be read from its beginning, and stays whole until the user goes to another one', async () => {
  const turns = Array.from({ length: 600 }, (_, turn) => start(`t${turn}`, turn + 1))
  fakeBridge({
    chatLoad: async (_id, _glance, whole) => ({ ...journal(whole ? turns : turns.slice(-100)), truncated: !whole }),
  })
  const shown = () => [sessions().views.c?.turns.length, sessions().truncated.c]
  await sessions().open('c')
  expect(shown()).toEqual([100, true])
  await sessions().open('c', { whole: true })
  sessions().applyMany([start('next', 700)])
  expect(shown()).toEqual([601, false])
  await sessions().open('other')
  sessions().applyMany([start('last', 701)])
  expect(shown()).toEqual([400, true])
})

const tool = (id: string, size: number, ends = true) => {
  const call = { turnId: 't', toolId: id }
  const started = stamped({ type: 'tool.start', ...call, name: 'Bash', verb: '', arg: '', input: {} })
  return ends ? [started, stamped({ type: 'tool.finish', ...call, ok: true, text: 'я'.repeat(size) })] : [started]
}

test('of a chat that nobody looks at only the end stays, and what is still under way; it is loaded again when shown', async () => {
  const chatLoad = vi.fn(async (chatId: string) => ({ ...journal([]), meta: thread(chatId) }))
  fakeBridge({ chatLoad })
  const question = {
    type: 'permission.request',
    turnId: 't',
    requestId: 'q',
    kind: 'command',
    toolName: 'Bash',
    title: '',
  } as const
  const work = [start('t'), ...tool('long', 0, false), stamped(question)]
  const outputs = (count: number) => Array.from({ length: count }, (_, at) => tool(`${at}`, 50_000)).flat()
  const items = () =>
    sessions()
      .views.c?.turns.at(-1)
      ?.items.map(({ id }) => id) ?? []
  sessions().applyMany([...work, ...outputs(100)])
  expect(items()).toEqual(['long', 'q', '98', '99'])

  await sessions().open('c', { force: true })
  sessions().applyMany([...work, ...outputs(100)])
  expect(items()).toHaveLength(102)
  for (const other of ['1', '2', '3']) await sessions().open(other)
  await sessions().open('c')
  for (const other of ['1', '2', '3']) await sessions().open(other)
  expect([items().length, chatLoad.mock.calls.filter(([id]) => id === 'c').length]).toEqual([102, 1])
  await sessions().open('4')
  expect([items(), sessions().truncated.c]).toEqual([['long', 'q', '98', '99'], true])
  await sessions().open('c')
  expect([chatLoad.mock.lastCall?.[0], sessions().truncated.c]).toEqual(['c', false])
})

test('of the chats that only ran somewhere the last ones stay, and those at work; an older one is loaded when shown', async () => {
  const chatLoad = vi.fn(async (chatId: string) => ({ ...journal([]), meta: thread(chatId) }))
  fakeBridge({ chatLoad })
  const begins = (chatId: string) => stamped({ type: 'turn.start', turnId: 't', text: 'вопрос' }, 1, chatId)
  const ends = (chatId: string) => stamped({ type: 'turn.end', turnId: 't', status: 'ok' }, 2, chatId)
  sessions().applyMany([begins('long'), begins('first')])
  for (let at = 0; at < 50; at++) sessions().applyMany([begins(`c${at}`), ends(`c${at}`)])
  sessions().applyMany([ends('first')])
  const kept = Object.keys(sessions().views)
  expect([kept.length, kept[0], kept[1], kept.at(-1)]).toEqual([41, 'long', 'c11', 'first'])
  await sessions().open('c0')
  expect(chatLoad).toHaveBeenCalledWith('c0', true, false)
})

test('a chat that was deleted, wherever, leaves nothing in the page', async () => {
  const bridge = fakeBridge({ chatLoad: async () => journal([start('t')]) })
  stores.initChatEvents()
  await sessions().open('c')
  sessions().setDraft('c', 'черновик')
  sessions().setError('c', new Error('нет'))
  bridge.emit('onChatEvent', piece('последнее слово', 5))
  bridge.emit('onChatsGone', ['c'])
  vi.advanceTimersByTime(100)
  const { views, metas, truncated, live, lastError, notes, drafts, attachments, sending } = sessions()
  const tables = { views, metas, truncated, live, lastError, notes, drafts, attachments, sending }
  expect(Object.values(tables).flatMap(Object.keys)).toEqual([])
})

test('a piece is in the next picture, however soon that comes', () => {
  const bridge = fakeBridge({})
  stores.initChatEvents()
  vi.advanceTimersByTime(15)
  bridge.emit('onChatEvent', piece('а', 1))
  vi.advanceTimersByTime(1)
  expect(sessions().views.c?.turns).toMatchObject([{ items: [{ text: 'а' }] }])
})

test('every note about a chat is kept once, until the next message', async () => {
  fakeBridge({ chatSend: async () => ({ ok: true, turnId: 't' }) })
  const details = ['блок не перенесён', 'история усечена', 'блок не перенесён', undefined]
  sessions().applyMany([...details.map((detail) => stamped({ type: 'status', status: 'idle', detail })), start('t')])
  expect(sessions().notes).toEqual({ c: ['блок не перенесён', 'история усечена'] })
  await sessions().send('c', 'дальше')
  expect(sessions().notes).toEqual({})
})

test.each<[string, ChatEvent[], ChatEvent[], ChatEvent[], string]>([
  ['a piece after the journal', [], [start('t', 5)], [piece('б', 6)], 'б'],
  ['the beginning that only the page has', [start('t', 1), piece('а', 2)], [start('t', 1)], [piece('б', 3)], 'аб'],
  ['a final text in both', [], [start('t', 1), final('аб', 5)], [piece('б', 5), final('аб', 5)], 'аб'],
  ['a final text that the journal just missed', [], [start('t', 5)], [final('аб', 5.001)], 'аб'],
  ['pieces that the journal has as one', [], [start('t', 1), piece('аб', 5)], [piece('б', 5), piece('в', 6)], 'абв'],
  ['a final text shorter than the pieces', [start('t', 1), piece('абв', 2)], [start('t', 1), final('я', 3)], [], 'я'],
])('opened in mid-answer: %s', async (_, before, stored, during, text) => {
  const load = held<LoadedChat>()
  const bridge = fakeBridge({ chatLoad: load.ask })
  stores.initChatEvents()
  for (const event of before) bridge.emit('onChatEvent', event)
  const opened = sessions().open('c')
  for (const event of during) bridge.emit('onChatEvent', event)
  load.answers[0]!.resolve(journal(stored))
  await opened
  expect(sessions().views.c?.turns).toMatchObject([{ user: { text: 'вопрос' }, items: [{ text }] }])
})

test('one load at a time, a failed one is tried again, a finished one is not', async () => {
  const load = held<LoadedChat>()
  fakeBridge({ chatLoad: load.ask })
  const first = [sessions().open('c'), sessions().open('c')]
  load.answers[0]!.reject(new Error('чат не найден'))
  await Promise.all(first)
  expect(sessions()).toMatchObject({ lastError: { c: 'чат не найден' } })
  const second = sessions().open('c')
  load.answers[1]!.resolve(journal([]))
  await second
  await sessions().open('c')
  expect([load.answers.length, sessions().loading, sessions().lastError]).toEqual([2, {}, {}])
})

test('a long chat shows its end first, and loses no piece on the way to the whole', async () => {
  const load = held<LoadedChat>()
  const bridge = fakeBridge({ chatLoad: load.ask })
  stores.initChatEvents()
  const opened = sessions().open('c')
  bridge.emit('onChatEvent', piece('а', 3))
  load.answers[0]!.resolve({ ...journal([start('t', 2)]), truncated: true })
  await vi.advanceTimersByTimeAsync(0)
  expect(sessions().views.c?.turns).toMatchObject([{ id: 't', items: [{ text: 'а' }] }])
  bridge.emit('onChatEvent', piece('б', 4))
  load.answers[1]!.resolve(journal([start('old', 1), start('t', 2)]))
  await opened
  expect(sessions().views.c?.turns).toMatchObject([{ id: 'old' }, { id: 't', items: [{ text: 'аб' }] }])
  expect(sessions().truncated.c).toBe(false)
})

test('a chat that is deleted while it loads does not come back', async () => {
  const load = held<LoadedChat>()
  fakeBridge({ chatLoad: load.ask })
  const opened = sessions().open('c')
  sessions().forget('c')
  load.answers[0]!.resolve(journal([start('t')]))
  await opened
  expect(sessions().views).toEqual({})
})

test.each([
  ['', ' привет '],
  ['уже другое', ' привет \n\nуже другое'],
])('a refused message returns before what was typed since: %j', async (typed, draft) => {
  const send = held<ChatSendResult>()
  fakeBridge({ chatSend: send.ask })
  sessions().setDraft('c', ' привет ')
  const sent = sessions().send('c', ' привет ')
  expect(sessions().drafts.c).toBe('')
  sessions().setDraft('c', typed)
  send.answers[0]!.resolve({ ok: false, error: 'занят' })
  expect([await sent, sessions().drafts.c, sessions().lastError.c]).toEqual([false, draft, 'занят'])
})

test('a message that would lose its end stays in the input', async () => {
  const chatSend = vi.fn(async () => ({ ok: true as const, turnId: 't' }))
  fakeBridge({ chatSend })
  const text = 'x'.repeat(200_001)
  expect(await sessions().send('c', text)).toBe(false)
  expect([sessions().drafts.c === text, sessions().lastError.c]).toEqual([true, expect.stringContaining('200 000')])
  expect(chatSend).not.toHaveBeenCalled()
  expect(await sessions().send('c', text.slice(1))).toBe(true)
})

test('a message is on its way until its turn begins', async () => {
  const send = held<ChatSendResult>()
  fakeBridge({ chatSend: send.ask })
  const sent = sessions().send('c', 'вопрос')
  sessions().applyMany([stamped({ type: 'turn.start', turnId: 'a', text: 'Готово', source: 'agent' })])
  expect(sessions().sending).toMatchObject({ c: { user: { text: 'вопрос' } } })
  sessions().applyMany([start('t')])
  expect([sessions().sending, sessions().views.c?.turns.length]).toEqual([{}, 2])
  send.answers[0]!.resolve({ ok: true, turnId: 't' })
  expect(await sent).toBe(true)
})

test('a message whose turn failed at once stands in the chat alone', async () => {
  fakeBridge({
    async chatSend({ messageId }: ChatSendInput) {
      const begun = stamped({ type: 'turn.start', turnId: 't', text: 'вопрос', messageId })
      sessions().applyMany([begun, stamped({ type: 'turn.end', turnId: 't', status: 'error', error: 'сбой' })])
      return { ok: false as const, error: 'сбой' }
    },
  })
  expect(await sessions().send('c', 'вопрос')).toBe(true)
  expect([sessions().drafts.c, sessions().views.c?.turns.length]).toEqual(['', 1])
})

/** What the chat's input holds. */
const input = () => [sessions().drafts.c, sessions().attachments.c]

test('a refused message keeps its files, and a taken one takes only its own along', async () => {
  const { answers, ask } = held<ChatSendResult>()
  fakeBridge({ chatSend: ask })
  const refused = sessions().send('c', 'вопрос', { attachments: ['/a.png'] })
  answers[0]!.resolve({ ok: false, error: 'занят' })
  await refused
  expect(input()).toEqual(['вопрос', ['/a.png']])
  const taken = sessions().send('c', 'вопрос', { attachments: ['/a.png'] })
  sessions().attach('c', ['/b.txt'])
  answers[1]!.resolve({ ok: true, turnId: 't' })
  await taken
  expect(input()).toEqual(['', ['/b.txt']])
})

/** What the profile has of the inputs. */
const profile = new Map<string, string>()

/** Goes on in the page of the next start, which knows what the profile does. */
async function restart(bridge: Partial<Yelto> = {}) {
  endPage()
  sessionStorage.clear()
  vi.useRealTimers()
  stores = await freshStores()
  fakeBridge({
    commonRead: async () => [...profile.values()],
    async commonKeep(_, key, value) {
      if (value === null) profile.delete(key)
      else profile.set(key, value)
    },
    ...bridge,
  })
  endPage = stores.shareChatInputs()
  // The profile has answered.
  await new Promise((resolve) => setTimeout(resolve))
}

test('what was begun in an input outlives the application, and so does a message that nobody took', async () => {
  await restart({ chatSend: held<ChatSendResult>().ask })
  sessions().setDraft('other', 'иное')
  sessions().setDraft('c', 'вопрос')
  void sessions().send('c', 'вопрос', { attachments: ['/a.png'] })
  // The application may end at this moment.
  expect([...profile.values()].join()).toContain('"text":"вопрос"')
  sessions().setDraft('c', 'ещё')
  sessions().attach('c', ['/b.txt'])
  for (const _ of ['first', 'second']) {
    await restart()
    expect([sessions().drafts.other, ...input()]).toEqual(['иное', 'вопрос\n\nещё', ['/a.png', '/b.txt']])
  }
  sessions().setDraft('c', 'другой вопрос')
  await restart()
  expect(input()).toEqual(['другой вопрос', ['/a.png', '/b.txt']])
  sessions().detach('c', ['/a.png', '/b.txt'])
  sessions().setDraft('c', '')
  await restart()
  expect(input()).toEqual([undefined, undefined])
})

test('a message whose turn has begun leaves no file in the input, however soon the application ends', async () => {
  await restart({ chatSend: held<ChatSendResult>().ask })
  sessions().attach('c', ['/a.png', '/b.txt'])
  void sessions().send('c', 'вопрос', { attachments: ['/a.png'] })
  sessions().applyMany([start('t')])
  const kept = [...profile.values()].join()
  expect([kept.includes('/a.png'), kept.includes('/b.txt')]).toEqual([false, true])
})

test('a refused message stands in the input once after a restart', async () => {
  await restart({ chatSend: async () => ({ ok: false, error: 'занят' }) })
  await sessions().send('c', 'вопрос', { attachments: ['/a.png'] })
  await restart()
  expect(input()).toEqual(['вопрос', ['/a.png']])
})

/** The page ends while the message waits. Answers the beginning of its turn. */
async function sendAndLeave(): Promise<ChatEvent> {
  const chatSend = vi.fn((_: ChatSendInput) => new Promise<ChatSendResult>(() => {}))
  await restart({ chatSend })
  void sessions().send('c', ' вопрос ', { attachments: ['/a.png'] })
  sessions().setDraft('c', 'ещё')
  sessions().attach('c', ['/b.txt'])
  const { messageId } = chatSend.mock.calls[0]![0]
  return stamped({ type: 'turn.start', turnId: 't', text: 'вопрос', messageId })
}

test.each(['live', 'loaded'])(
  'a message that was taken after all leaves the input of the next page: %s',
  async (how) => {
    const taken = await sendAndLeave()
    const events: ChatEvent[] = []
    await restart({ chatLoad: async () => journal(events) })
    async function begin(event: ChatEvent) {
      if (how === 'live') return sessions().applyMany([event])
      events.push(event)
      await sessions().open('c', { force: true })
    }
    // The same words, sent by somebody else.
    await begin(start('other'))
    expect(input()).toEqual(['вопрос\n\nещё', ['/a.png', '/b.txt']])
    await begin(taken)
    expect(input()).toEqual(['ещё', ['/b.txt']])
  },
)

test('a message that is sent again while it still waits leaves the input when its turn begins', async () => {
  const chatSend = vi.fn((_: ChatSendInput) => new Promise<ChatSendResult>(() => {}))
  await restart({ chatSend })
  void sessions().send('c', 'вопрос')
  await restart({ chatSend: async () => ({ ok: false, error: 'агент ещё отвечает' }) })
  await sessions().send('c', 'вопрос')
  const { messageId } = chatSend.mock.calls[0]![0]
  const drafts = [sessions().drafts.c]
  sessions().applyMany([stamped({ type: 'turn.start', turnId: 't', text: 'вопрос', messageId })])
  expect([...drafts, sessions().drafts.c]).toEqual(['вопрос', ''])
})

test('it also leaves an input that is known only after the chat', async () => {
  const taken = await sendAndLeave()
  const { answers, ask } = held<string[]>()
  await restart({ chatLoad: async () => journal([taken]), commonRead: ask })
  await sessions().open('c')
  answers[0]!.resolve([...profile.values()])
  await vi.waitFor(() => expect(input()).toEqual(['ещё', ['/b.txt']]))
})

test('a message that stands in the input again goes out under its old name, and another one under its own', async () => {
  const chatSend = vi.fn((_: ChatSendInput) => new Promise<ChatSendResult>(() => {}))
  const messages: [text: string, ...attachments: string[]][] = [
    ['вопрос', '/a.png', '/b.txt'],
    ['вопрос', '/b.txt', '/a.png'],
    ['вопрос', '/a.png'],
    ['вопрос', '/a.png', '/c.txt'],
    ['другой', '/a.png', '/c.txt'],
  ]
  for (const [text, ...attachments] of messages) {
    await restart({ chatSend })
    void sessions().send('c', text, { attachments })
  }
  const names = chatSend.mock.calls.map(([{ messageId }]) => messageId)
  expect(names.map((name) => names.indexOf(name))).toEqual([0, 0, 2, 3, 4])
})

test('a refused message that goes on in another window stands in the input once', async () => {
  vi.useRealTimers()
  fakeBridge({ chatSend: async () => ({ ok: false, error: 'занят' }) })
  onTestFinished(stores.shareChatInputs())
  await sessions().send('c', 'вопрос')
  const other = new BroadcastChannel('common:chat-inputs')
  onTestFinished(() => other.close())
  other.postMessage(new Map([['c', { value: { text: 'вопрос, ещё', paths: [] }, at: Date.now() + 1000, by: 'other' }]]))
  await vi.waitFor(() => expect(sessions().drafts.c).toMatch(/ещё$/))
  expect(sessions().drafts.c).toBe('вопрос, ещё')
})

test.each<[string, ChatSendResult, unknown]>([
  ['leaves what is kept of the input as soon as it is taken', { ok: true, turnId: 't' }, ''],
  [
    'is kept all the time when it comes back',
    { ok: false, error: 'нет связи' },
    expect.stringContaining('"text":"вопрос"'),
  ],
])('a message %s', async (_, answer, left) => {
  const kept: string[] = []
  const { answers, ask } = held<ChatSendResult>()
  fakeBridge({
    chatSend: ask,
    commonRead: async () => [],
    commonKeep: async (_, _key, value) => void kept.push(value ?? ''),
  })
  onTestFinished(stores.shareChatInputs())
  const sent = sessions().send('c', 'вопрос')
  answers[0]!.resolve(answer)
  await sent
  expect(kept).toEqual([expect.stringContaining('"text":"вопрос"'), left])
})

/** The first list is there. */
const listed = () => vi.waitFor(() => expect(threads().loaded).toBe(true))

test('the chat waits for the user exactly while he is asked before his message is sent', async () => {
  const { answers, ask } = held<ChatSendResult>()
  const bridge = fakeBridge({ chatsList: async () => [thread('c')], chatSend: ask })
  stores.initThreads()
  await listed()
  const { result, rerender } = renderHook(() => [stores.useChatStatus('c'), stores.useChatView('c')] as const)
  act(() => void sessions().send('c', 'вопрос'))
  expect(result.current).toMatchObject(['working', { status: 'working' }])
  const question = 'Доверяете папке «shop»?'
  act(() => bridge.emit('onChatsChanged', [thread('c', { status: 'needs_you', question })]))
  rerender()
  expect(result.current).toMatchObject(['needs_you', { status: 'needs_you', turns: [{ question }] }])
  // He leaves the question open. The list that says so is still on its way.
  vi.useRealTimers()
  await act(async () => answers[0]!.resolve({ ok: false, error: 'нет ответа' }))
  expect([result.current[0], sessions().drafts.c]).toEqual([undefined, 'вопрос'])
})

test('with chats a window ends only after the main process has looked what their agents have running', async () => {
  vi.useRealTimers()
  // The lists of the tests before let go.
  dispatchEvent(new Event('pagehide'))
  const bridge = fakeBridge({ chatsList: async () => [thread('c')] })
  stores.initThreads()
  await listed()
  const objects = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect(objects()).toBe(true)
  bridge.emit('onChatsGone', ['c'])
  expect(objects()).toBe(false)
})

test('a remembered thread is dropped only by a list that lacks it', async () => {
  localStorage.setItem('yelto.activeThread', 'c')
  vi.useRealTimers()
  stores = await freshStores()
  const { answers, ask } = held<ChatMeta[]>()
  const bridge = fakeBridge({ chatsList: ask })
  stores.initThreads()
  bridge.emit('onChatsChanged', [thread('other')])
  expect(threads()).toMatchObject({ activeId: 'c', loaded: false })
  answers[0]?.resolve([thread('c'), thread('mate', { kind: 'agent' })])
  await listed()
  expect(threads()).toMatchObject({ activeId: 'c', threads: [{ id: 'c' }] })
  bridge.emit('onChatsGone', ['c'])
  expect([threads().activeId, localStorage.getItem('yelto.activeThread')]).toEqual([null, null])
})

test('the remembered chat of a task in the background is open again when the executor has told of it', async () => {
  localStorage.setItem('yelto.activeThread', 'rt-a')
  vi.useRealTimers()
  stores = await freshStores()
  const bridge = fakeBridge({ chatsList: async () => [thread('c')] })
  stores.initThreads()
  await listed()
  bridge.emit('onChatsChanged', [thread('rt-a')])
  expect(threads()).toMatchObject({ activeId: 'rt-a', threads: [{ id: 'rt-a' }, { id: 'c' }] })
  bridge.emit('onChatsGone', ['rt-a'])
  expect(threads().activeId).toBeNull()
})

test('a list that nobody could read does not count as empty, and leaves the remembered thread', async () => {
  localStorage.setItem('yelto.activeThread', 'c')
  vi.useRealTimers()
  stores = await freshStores()
  fakeBridge({ chatsList: () => Promise.reject(new Error('EIO')) })
  stores.initThreads()
  await vi.waitFor(() => expect(threads()).toMatchObject({ activeId: 'c', loaded: true, failed: true }))
})

test('a new thread whose list came first is there once, open and read', async () => {
  const made = thread('c', { unread: true })
  const chatUpdate = vi.fn(async () => made)
  const bridge = fakeBridge({
    chatsList: async () => [],
    chatUpdate,
    async threadCreate() {
      bridge.emit('onChatsChanged', [made])
      return made
    },
  })
  stores.initThreads()
  await listed()
  await threads().create({})
  threads().setActive('c')
  expect(threads()).toMatchObject({ activeId: 'c', threads: [{ unread: undefined }] })
  expect(chatUpdate.mock.calls).toEqual([['c', { unread: false }]])
})

test('another engine takes the model of the former one away; a refusal changes nothing but the error', async () => {
  const chatUpdate = vi.fn().mockRejectedValueOnce(new Error('Перенос уже выполняется'))
  fakeBridge({ chatsList: async () => [thread('c', { model: 'opus' })], chatUpdate })
  stores.initThreads()
  await listed()
  sessions().applyMany([stamped({ type: 'session.init', engine: 'claude', sessionId: 's', model: 'opus' })])
  const shown = () => [threads().threads[0]?.model, sessions().views.c?.model, sessions().lastError.c]
  await threads().setOptions('c', { engine: 'codex' })
  expect(shown()).toEqual(['opus', 'opus', 'Перенос уже выполняется'])
  chatUpdate.mockResolvedValueOnce(thread('c', { engine: 'codex' }))
  await threads().setOptions('c', { engine: 'codex' })
  expect(shown()).toEqual([undefined, undefined, undefined])
})

test('a message sent right after a choice of rights goes with them; a refused choice is taken back', async () => {
  const { answers, ask } = held<ChatMeta>()
  fakeBridge({ chatsList: async () => [thread('c', { permissionMode: 'acceptEdits' })], chatUpdate: ask })
  stores.initThreads()
  await listed()
  const mode = () => threads().threads[0]?.permissionMode
  const choosing = threads().setOptions('c', { permissionMode: 'plan' })
  expect(mode()).toBe('plan')
  answers[0]?.reject(new Error('нет'))
  await choosing
  await vi.waitFor(() => expect(mode()).toBe('acceptEdits'))
})

test('rights that were chosen while a switch of engine failed stay', async () => {
  const { answers, ask } = held<ChatMeta>()
  let chat = thread('c', { permissionMode: 'bypassPermissions' })
  fakeBridge({ chatsList: async () => [chat], chatUpdate: ask })
  stores.initThreads()
  await listed()
  const choosing = [
    threads().setOptions('c', { engine: 'codex' }),
    threads().setOptions('c', { permissionMode: 'plan' }),
  ]
  chat = { ...chat, permissionMode: 'plan' }
  answers[1]?.resolve(chat)
  answers[0]?.reject(new Error('Не удалось перенести беседу'))
  await Promise.all(choosing)
  await vi.advanceTimersByTimeAsync(0)
  expect(threads().threads[0]?.permissionMode).toBe('plan')
})
