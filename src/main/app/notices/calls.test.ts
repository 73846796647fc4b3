import { beforeEach, expect, test, vi } from 'vitest'
import type { MemoryWindow } from '#desktop'
import { createSettingsInForce } from '#main/base/platform'
import type { AgentStatusEvent } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import type { TaskRecord, TeamRecord } from '#shared/team/tasks'
import type { Pane, Workspace } from '#shared/window/state'
import { createTestNotices } from './testing.ts'

const panes: Pane[] = [
  { id: 'agent', title: 'Агент', agent: 'claude' },
  { id: 'quiet', title: 'Тихий', agent: 'claude', sound: 'off' },
  { id: 'bell', title: 'Звонок', agent: 'claude', sound: 'bell' },
  { id: 'shell', title: 'Терминал', agent: 'shell' },
  { id: 'phone', title: 'Телефон', agent: 'phone' },
]
const work = { id: 'w', name: 'Проект', root: '/w', layout: null, createdAt: 1, updatedAt: 1, panes } as Workspace
const ALL_ON = { soundOnFinish: true, notifyOnFinish: true, notifySystem: true } as const

const settings = createSettingsInForce()
const defaults = settings.current()
const set = (changed: Partial<AppSettings>) => settings.adoptLoaded({ ...defaults, ...changed })
let user: Awaited<ReturnType<typeof createTestNotices>>
const shown = () => user.desktop.notifications.shown
/** Sounds, cards and system notifications so far. */
const calls = () => [user.sounds().length, user.cards().length, shown().length]
const answer = (id: string, agent: 'claude' | 'codex' = 'claude'): Partial<AgentStatusEvent> => ({
  event: 'AgentTurnComplete',
  completion: { id, text: `Ответ ${id}`, agent },
})
const prompt = (paneId: string) => {
  user.terminals.emit('input', paneId, '\r', true)
  user.report(paneId, 'claude', { status: 'working' })
}
const wait = (ms = 3000) => vi.advanceTimersByTimeAsync(ms)

beforeEach(async () => {
  vi.useFakeTimers()
  set(ALL_ON)
  user = await createTestNotices(settings, [work])
  user.main.hide()
})

test('an agent calls once for a question and once for its end, however often both are told', async () => {
  prompt('agent')
  user.report('agent', 'claude', { status: 'waiting' })
  user.report('agent', 'claude', { status: 'waiting' })
  await wait()
  expect(calls()).toEqual([1, 1, 1])
  expect(user.cards()[0]).toMatchObject({ title: 'Агент', workspace: 'Проект', text: 'ждёт ответа', reason: 'waiting' })
  expect(shown()[0]).toMatchObject({ title: 'Агент — ждёт вас', silent: true })

  user.report('agent', 'claude', { status: 'working' })
  user.report('agent', 'claude', {})
  user.report('agent', 'claude', answer('1'))
  user.report('agent', 'claude', {})
  await wait()
  expect(calls()).toEqual([2, 2, 2])
  expect(user.cards()[1]).toMatchObject({ text: 'Ответ 1', reason: 'idle' })
})

test('an agent that needs the user at a phone calls him each time, until he has answered', async () => {
  const { attention } = user
  for (let asked = 1; asked < 3; asked++) {
    const text = 'агент просит: введи код из SMS'
    attention.attentionPush({ kind: 'pane', refId: 'phone', title: 'Телефон «Рабочий»', text, reason: 'waiting' })
    await wait()
    expect(calls()).toEqual([asked, asked, asked])
    expect(user.cards().at(-1)).toMatchObject({ paneId: 'phone', text: `Телефон «Рабочий». ${text}` })
    attention.attentionDropWaiting('pane', 'phone')
    expect(user.dropped()).toHaveLength(asked)
  }
})

test('what the program answers itself at once calls nobody', async () => {
  prompt('agent')
  user.report('agent', 'claude', { status: 'waiting' })
  await wait(300)
  user.report('agent', 'claude', { status: 'working' })
  await wait()
  expect(calls()).toEqual([0, 0, 0])
})

test.each<[what: string, end: () => void, reason: string | undefined, text: string]>([
  ['without a word', () => user.report('agent', 'claude', {}), 'idle', ''],
  [
    'by a failure that needs the user',
    () => {
      user.report('agent', 'claude', { status: 'waiting', error: 'API Error: 529' })
      user.endTurn('agent', 'failed')
    },
    'error',
    'Claude Code. API Error: 529',
  ],
  [
    'with its program',
    () => {
      user.report('agent', 'claude', {})
      user.endTurn('agent', 'lost')
    },
    'error',
    'Программа агента завершилась посреди работы.',
  ],
  [
    'with the whole pane',
    () => user.terminals.emit('exited', { paneId: 'agent', exitCode: 137 }),
    'error',
    'Программа агента завершилась посреди работы.',
  ],
  [
    'by the hand of the user',
    () => {
      user.report('agent', 'claude', {})
      user.endTurn('agent', 'stopped')
    },
    undefined,
    '',
  ],
  [
    'because the pane is restarted',
    () => user.terminals.emit('exited', { paneId: 'agent', exitCode: 0, asked: true }),
    undefined,
    '',
  ],
])('a turn that ends %s is told once within three seconds', async (_, end, reason, text) => {
  prompt('agent')
  end()
  await wait()
  expect(user.cards().map((card) => [card.reason, card.text])).toEqual(reason ? [[reason, text]] : [])
})

test('a program that ends after its failed turn was not at work', async () => {
  prompt('agent')
  user.report('agent', 'claude', { status: 'waiting', error: 'API Error: 529' })
  user.endTurn('agent', 'failed')
  await wait()
  user.terminals.emit('input', 'agent', '/exit\r', true)
  user.report('agent', 'claude', {})
  await wait()
  user.terminals.emit('exited', { paneId: 'agent', exitCode: 0 })
  await wait()
  expect(user.cards()).toMatchObject([{ text: 'Claude Code. API Error: 529' }])
})

test('who waits for no answer is called at once', async () => {
  prompt('agent')
  user.report('agent', 'claude', {})
  await wait(1000)
  expect(user.cards()).toEqual([])
  user.endTurn('agent', 'silent')
  await wait(400)
  expect(user.cards().map(({ reason }) => reason)).toEqual(['idle'])
  await wait()
  expect(calls()).toEqual([1, 1, 1])
})

test('an agent at whose end the hooks of the user still run has not finished', async () => {
  prompt('agent')
  user.showWork(true)
  user.report('agent', 'claude', {})
  await wait(60_000)
  expect(calls()).toEqual([0, 0, 0])
  user.showWork(false)
  await wait()
  expect(calls()).toEqual([1, 1, 1])
})

test('an agent that begins its next prompt at once calls only for the last answer', async () => {
  prompt('agent')
  user.report('agent', 'codex', answer('1', 'codex'))
  await wait(500)
  user.report('agent', 'codex', { status: 'working' })
  user.report('agent', 'codex', answer('2', 'codex'))
  await wait()
  expect(user.cards().map(({ text }) => text)).toEqual(['Ответ 2'])
})

test('a prompt that follows the end of a turn at once has an end of its own', async () => {
  const endSilently = () => {
    user.report('agent', 'claude', {})
    user.endTurn('agent', 'silent')
  }
  prompt('agent')
  endSilently()
  await wait(300)
  user.terminals.emit('input', 'agent', '\r', true)
  await wait(500)
  user.report('agent', 'claude', { status: 'working' })
  await wait()
  endSilently()
  await wait()
  expect(calls()).toEqual([1, 1, 1])
})

test('the card of a program that died goes with its pane', async () => {
  prompt('agent')
  user.terminals.emit('exited', { paneId: 'agent', exitCode: 137 })
  user.terminals.emit('removed', 'agent')
  expect(user.dropped()).toEqual([user.cards()[0]?.id])
})

test('an answer that is told long after its turn has ended calls nobody again', async () => {
  prompt('agent')
  user.report('agent', 'claude', {})
  await wait()
  user.report('agent', 'claude', answer('late'))
  expect(calls()).toEqual([1, 1, 1])
})

test('a usage limit is told with the stop that it caused, and a later question by itself', async () => {
  const limit = {
    kind: 'pane',
    refId: 'agent',
    title: 'Лимит Claude',
    text: 'Сброс в 18:00',
    reason: 'waiting',
  } as const
  prompt('agent')
  user.report('agent', 'claude', { status: 'waiting', error: 'rate_limit' })
  user.attention.attentionPush(limit)
  await wait()
  expect(user.cards().map(({ text }) => text)).toEqual(['Лимит Claude. Сброс в 18:00'])

  // A program that tells no failure has only stopped; the limit is found out later.
  prompt('agent')
  user.report('agent', 'claude', {})
  await wait()
  user.attention.attentionPush(limit)
  await wait()
  expect(user.cards()).toHaveLength(2)
  user.report('agent', 'claude', { status: 'waiting' })
  await wait()
  expect(user.cards()).toHaveLength(3)
})

test('a pane that does not go on after its limit calls again, once, though it has waited all the time', async () => {
  const push = (text: string) =>
    user.attention.attentionPush({ kind: 'pane', refId: 'agent', title: 'Лимит', text, reason: 'waiting' })
  prompt('agent')
  user.report('agent', 'claude', { status: 'waiting', error: 'rate_limit' })
  push('Продолжу сам')
  await wait(60_000)
  push('Продолжу сам в 18:00')
  await wait()
  expect(calls()).toEqual([1, 1, 1])

  user.attention.attentionDropWaiting('pane', 'agent')
  push('Не удалось продолжить')
  await wait()
  push('Не удалось продолжить')
  await wait()
  expect(calls()).toEqual([2, 2, 2])
  expect(user.cards()[1]).toMatchObject({ text: 'Лимит. Не удалось продолжить', reason: 'error' })
})

test('the start of a program is no turn', async () => {
  user.report('agent', 'claude', { status: 'working' })
  user.report('agent', 'claude', {})
  await wait()
  expect(calls()).toEqual([0, 0, 0])
})

test('a program that ends shows its last words; one that the application ends is no news', async () => {
  user.lines.push('раз', 'два', '', 'три', 'готово')
  user.terminals.emit('exited', { paneId: 'shell', exitCode: 0, asked: true })
  expect(calls()).toEqual([0, 0, 0])
  user.terminals.emit('exited', { paneId: 'shell', exitCode: 0 })
  user.terminals.emit('exited', { paneId: 'agent', exitCode: 0 })
  expect(user.cards()).toMatchObject([{ reason: 'exit', text: 'два\nтри\nготово', sticky: false }])
})

test.each<[what: string, paneId: string, settings: Partial<AppSettings>, calls: number[]]>([
  ['the pane is silent', 'quiet', ALL_ON, [0, 1, 1]],
  ['the pane has a sound of its own', 'bell', {}, [1, 0, 0]],
  ['nothing is wanted', 'agent', {}, [0, 0, 0]],
  ['only cards are wanted', 'agent', { notifyOnFinish: true }, [0, 1, 0]],
  ['only the system is wanted', 'agent', { notifySystem: true }, [0, 0, 1]],
  ['do not disturb', 'agent', { ...ALL_ON, notifyDnd: true }, [1, 0, 1]],
  ['finished work makes no cards', 'agent', { ...ALL_ON, notifyDone: false }, [1, 0, 0]],
])('when %s, the call is right', (what, paneId, changed, expected) => {
  set(changed)
  user.report(paneId, 'claude', answer(what))
  expect(calls()).toEqual(expected)
})

const lookAt = (id: string) => {
  user.main.show()
  user.handlers['notify:inView'](id, user.main.page)
}
const chat = { kind: 'chat', refId: 'c', title: 'Вход', text: 'ls?' } as const
const soft = { choice: 'ding', volume: expect.closeTo(0.21) }
const loud = { choice: 'ding', volume: 0.6 }

test('who looks at a pane hears a hint, who looks at another one the whole sound', async () => {
  lookAt('agent')
  prompt('agent')
  user.report('agent', 'claude', { status: 'waiting' })
  await wait()
  user.report('agent', 'claude', answer('1'))
  user.report('bell', 'claude', answer('1'))
  expect(user.sounds()).toEqual([soft, soft, { choice: 'bell', volume: 0.6 }])
  lookAt('c')
  user.attention.attentionPush({ ...chat, reason: 'done' })
  expect(calls()).toEqual([3, 0, 0])
})

const restart = () => user.terminals.emit('spawned', { options: { paneId: 'agent' } })
const WAITS: [what: string, id: string, happen: () => void, seeTo: () => void][] = [
  ['a question of a pane', 'agent', () => user.report('agent', 'claude', { status: 'waiting' }), () => prompt('agent')],
  [
    'a failed turn',
    'agent',
    () => {
      user.report('agent', 'claude', { status: 'waiting', error: 'API Error: 529' })
      user.endTurn('agent', 'failed')
    },
    () => prompt('agent'),
  ],
  [
    'a program that died',
    'agent',
    () => {
      user.report('agent', 'claude', {})
      user.endTurn('agent', 'lost')
    },
    () => prompt('agent'),
  ],
  ['a pane that died', 'agent', () => user.terminals.emit('exited', { paneId: 'agent', exitCode: 137 }), restart],
  [
    'a question of a chat',
    'c',
    () => user.attention.attentionPush({ ...chat, reason: 'permission' }),
    () => user.attention.attentionDropWaiting('chat', 'c'),
  ],
  [
    'a failure of a chat',
    'c',
    () => user.attention.attentionPush({ ...chat, reason: 'error' }),
    () => user.attention.attentionDropWaiting('chat', 'c'),
  ],
]
test.each(WAITS)('%s in view calls the user once when he leaves without an answer', async (_, id, happen, seeTo) => {
  set({ ...ALL_ON, notifyStickyUntilReply: true })
  prompt('agent')
  lookAt(id)
  happen()
  await wait(60_000)
  expect([user.sounds(), user.cards(), shown()]).toEqual([[soft], [], []])

  // Within the application he only hears it.
  lookAt('shell')
  await wait()
  expect([user.sounds(), user.cards()]).toEqual([[soft, loud], []])
  user.main.hide()
  await wait()
  expect(calls()).toEqual([2, 1, 1])
  expect(user.cards()[0]).toMatchObject({ sticky: true })

  user.main.show()
  user.main.hide()
  await wait()
  expect(calls()).toEqual([2, 1, 1])
  expect(user.dropped()).toEqual([])
  seeTo()
  expect(user.dropped()).toEqual([user.cards()[0]?.id])
})

test.each(WAITS)('%s that was seen to in view calls nobody who leaves', async (_, id, happen, seeTo) => {
  prompt('agent')
  lookAt(id)
  happen()
  await wait()
  seeTo()
  user.main.hide()
  await wait()
  expect(calls()).toEqual([1, 0, 0])
})

test('an agent that waited for the VPN in the middle of its turn calls nobody any more once that is back', async () => {
  prompt('agent')
  lookAt('agent')
  const call = { kind: 'pane', refId: 'agent', title: 'Агент ждёт', text: 'Нужен VPN', reason: 'waiting' } as const
  user.attention.attentionPush(call)
  await wait()
  user.attention.attentionDropWaiting('pane', 'agent')
  await wait()
  user.main.hide()
  await wait()
  expect(calls()).toEqual([1, 0, 0])

  user.attention.attentionPush(call)
  await wait()
  expect(calls()).toEqual([2, 1, 1])
  user.attention.attentionDropWaiting('pane', 'agent')
  await wait()
  expect(user.dropped()).toEqual([user.cards()[0]?.id])
})

test('a locked screen is a leave, and a program that reminds is heard in view too', async () => {
  prompt('agent')
  lookAt('agent')
  const ask = () => user.report('agent', 'claude', { status: 'waiting' })
  ask()
  await wait(60_000)
  ask()
  expect(user.sounds()).toEqual([soft, soft])
  user.desktop.power.emit('lock')
  await wait()
  ask()
  await wait(60_000)
  ask()
  expect(calls()).toEqual([3, 1, 1])
})

test.each([
  ['again, once, when he is back, as its card has gone meanwhile', false, 2],
  ['only once where its card stays', true, 1],
])('a question that comes while the screen is locked calls the user %s', async (_, notifyStickyUntilReply, times) => {
  set({ ...ALL_ON, notifyStickyUntilReply })
  user.desktop.power.emit('lock')
  prompt('agent')
  user.report('agent', 'claude', { status: 'waiting' })
  await wait(60_000)
  expect(calls()).toEqual([1, 1, 1])
  for (const event of ['unlock', 'lock', 'unlock'] as const) {
    user.desktop.power.emit(event)
    await wait()
    expect(calls()).toEqual([1, times, times])
  }
})

test('a question that is drawn anew calls once; the next one, and the same one after an answer, call again', async () => {
  prompt('agent')
  const ask = (text = 'ls') => user.report('agent', 'claude', { status: 'waiting', error: text })
  ask()
  await wait()
  for (const [status, ms] of [
    ['idle', 50],
    ['working', 50],
    ['working', 1900],
  ] as const) {
    user.report('agent', 'claude', { status })
    await wait(ms)
    ask()
    await wait()
  }
  user.terminals.emit('input', 'agent', '\x1b[B', false)
  ask()
  await wait()
  expect(calls()).toEqual([1, 1, 1])
  expect(user.dropped()).toEqual([])

  user.report('agent', 'claude', { status: 'working' })
  ask('rm')
  await wait()
  expect(calls()).toEqual([2, 2, 2])
  user.terminals.emit('input', 'agent', '1', true)
  ask('rm')
  await wait()
  expect(calls()).toEqual([3, 3, 3])
})

test('a finished turn keeps its card while the user only types, and until the agent really goes on', async () => {
  prompt('agent')
  user.report('agent', 'claude', {})
  await wait()
  user.terminals.emit('input', 'agent', 'д', true)
  user.report('agent', 'claude', answer('late'))
  user.report('agent', 'claude', { status: 'working' })
  await wait(100)
  user.report('agent', 'claude', {})
  await wait()
  expect(calls()).toEqual([1, 1, 1])
  expect(user.dropped()).toEqual([])
  prompt('agent')
  expect(user.dropped()).toEqual([user.cards()[0]?.id])
})

test('a chat calls like a pane, and a click leads to it', () => {
  const chat = { kind: 'chat', refId: 'c', workspaceId: 'w', title: 'Вход', text: 'ls?' } as const
  user.attention.attentionPush({ ...chat, reason: 'permission' })
  user.attention.attentionPush({ ...chat, reason: 'permission' })
  expect(calls()).toEqual([1, 1, 1])
  user.attention.attentionPush({ ...chat, reason: 'question', inDialog: true })
  user.attention.attentionPush({ ...chat, reason: 'done' })
  expect(shown().map(({ title }) => title)).toEqual(['Вход — ждёт вас', 'Вход — готово'])
  shown()[0]?.click()
  expect(user.main.isFocused()).toBe(true)
  const target = { kind: 'chat', id: 'c', workspaceId: 'w' }
  expect(user.main.page.sent.at(-1)).toEqual(['notify:gotoTarget', target])
})

test('a routine that did not run calls until it has, and a click leads to it', () => {
  const routine = { kind: 'routine', refId: 'rt-1', agentId: 'a', title: 'Рутина «Утро»' } as const
  user.attention.attentionPush({ ...routine, text: 'Не запустилась вовремя', reason: 'error' })
  expect(calls()).toEqual([1, 1, 1])
  shown()[0]?.click()
  const target = { kind: 'routine', id: 'rt-1', agentId: 'a' }
  expect(user.main.page.sent.at(-1)).toEqual(['notify:gotoTarget', target])
  user.attention.attentionDropWaiting('routine', 'rt-1')
  expect(user.dropped()).toEqual([user.cards()[0]?.id])
})

test("a click leads to the pane in its workspace's own window", () => {
  user.report('agent', 'claude', answer('1'))
  user.handlers['notify:activate']('agent', undefined)
  expect(user.main.isFocused()).toBe(true)
  user.main.hide()
  user.openPopout('w')
  const popout = user.desktop.windows.list().at(-1) as MemoryWindow
  popout.hide()
  shown()[0]?.click()
  expect([user.main.isFocused(), popout.isFocused()]).toEqual([false, true])
  expect(popout.page.sent.at(-1)).toEqual(['notify:goto', 'agent'])
  // A link of its card opens there, too.
  popout.hide()
  user.handlers['notify:link']({ paneId: 'agent', url: 'https://a.example/' })
  expect([user.main.isVisible(), popout.isFocused()]).toEqual([false, true])
})

test('a click opens the main window anew where it was closed, and leads on there', () => {
  user.main.close()
  user.handlers['notify:activate']('agent', undefined)
  const main = user.desktop.windows.list().at(-1) as MemoryWindow
  expect(main).not.toBe(user.main)
  expect(main.page.sent).toContainEqual([
    'control:invoke',
    expect.objectContaining({ cmd: 'focusPane', payload: { paneId: 'agent' } }),
  ])
})

test("a task calls when it is through, not after each turn of its agent, and the user's own stop is no news", async () => {
  const task = { id: 't', title: 'Вход', chatId: 'c', events: [], result: 'Сделано' } as unknown as TaskRecord
  const become = (...statuses: Partial<TaskRecord>[]) => {
    for (const more of statuses) user.tasks.emit('taskChanged', { ...task, ...more })
  }
  become({ status: 'done' })
  await wait()
  expect(calls()).toEqual([0, 0, 0])

  become({ status: 'running' })
  user.attention.attentionPush({ kind: 'chat', refId: 'c', title: 'Вход', text: 'Готово', reason: 'done' })
  // A failed check goes back to the agent.
  become({ status: 'checking' }, { status: 'paused', error: 'FAIL' }, { status: 'running' }, { status: 'ready' })
  await wait()
  expect(user.cards()).toMatchObject([{ title: 'Вход', text: 'Сделано', reason: 'done', target: { id: 'c' } }])

  become({ status: 'running' }, { status: 'paused' })
  await wait()
  become({ status: 'running' }, { status: 'ready', cutOff: true })
  await wait()
  expect(user.cards()).toHaveLength(1)
  const events = [{ seq: 1, at: 1, type: 'paused' as const, message: 'Лимит исправлений исчерпан' }]
  become({ status: 'running' }, { status: 'paused', error: 'at node:internal/main:1', events })
  await wait()
  expect(user.cards()[1]).toMatchObject({ text: 'Лимит исправлений исчерпан', reason: 'error' })
  expect(user.cards()).toHaveLength(2)
  expect(user.attention.attentionList()[0]).toMatchObject({ refId: 'c', text: 'Лимит исправлений исчерпан' })
  user.attention.attentionPush({ kind: 'chat', refId: 'c', title: 'Вход', text: 'Ещё', reason: 'done' })
  expect(user.cards()).toHaveLength(3)
})

test('a task that waits for the VPN calls the user, and takes that back when it goes on', async () => {
  const message = 'Нужен VPN. Задача продолжится сама.'
  const task = { id: 't', title: 'Вход', chatId: 'c', events: [{ message }] } as unknown as TaskRecord
  const become = async (more: Partial<TaskRecord>) => {
    user.tasks.emit('taskChanged', { ...task, ...more })
    await wait()
  }
  await become({ status: 'running' })
  await become({ status: 'queued', waits: true })
  expect(user.cards()).toEqual([])
  user.attention.attentionPush({ kind: 'chat', refId: 'c', title: 'Вход', text: 'Нужен VPN.', reason: 'error' })
  await become({ status: 'queued', waits: true, error: 'Нужен VPN.' })
  expect(user.cards()).toMatchObject([{ text: message, reason: 'error', target: { id: 'c' } }])
  expect(user.attention.attentionList()).toHaveLength(1)
  const events = [{ seq: 2, at: 1, type: 'queued' as const, message: 'Копируются пакеты' }]
  await become({ status: 'queued', waits: true, error: 'Нужен VPN.', events })
  // The next try is in vain, too.
  user.tasks.emit('taskChanged', { ...task, status: 'running' })
  user.tasks.emit('taskChanged', { ...task, status: 'paused', error: 'Нужен VPN.' })
  await become({ status: 'queued', waits: true })
  expect([user.cards().length, user.dropped()]).toEqual([1, []])
  await become({ status: 'running', turnId: 'n' })
  expect(user.dropped()).toEqual([user.cards()[0]?.id])
  await become({ status: 'done', result: 'Сделано' })
  expect(user.cards()[1]).toMatchObject({ text: 'Сделано', reason: 'done' })
})

test('a task that has called for the VPN calls again when it does not go on after all', async () => {
  const become = async (message: string, more: Partial<TaskRecord>) => {
    const task = { id: 't', title: 'Вход', chatId: 'c', events: [{ message }], ...more }
    user.tasks.emit('taskChanged', task as unknown as TaskRecord)
    await wait()
  }
  await become('Нужен VPN. Задача продолжится сама.', { status: 'queued', waits: true, error: 'Нужен VPN.' })
  // What lies between may have been too short to be told.
  await become('Войдите в аккаунт.', { status: 'paused', error: 'Войдите в аккаунт.' })
  expect(user.cards().map(({ text }) => text)).toEqual(['Нужен VPN. Задача продолжится сама.', 'Войдите в аккаунт.'])
})

test('a task that took long to prepare calls the user to start it', async () => {
  const task = { id: 't', title: 'Вход', chatId: 'c', events: [{ message: 'Можно запускать' }], result: 'Старое' }
  const become = (status: TaskRecord['status']) =>
    user.tasks.emit('taskChanged', { ...task, status } as unknown as TaskRecord)
  for (const ms of [5000, 20_000]) {
    become('preparing')
    await wait(ms)
    become('queued')
    await wait()
  }
  // The click leads to the board.
  expect(user.cards()).toMatchObject([{ text: 'Можно запускать', reason: 'waiting', target: { id: '' } }])
  become('running')
  expect(user.dropped()).toEqual([user.cards()[0]?.id])
})

test('a team calls when its next role does not begin, not when a role tells why, or when the user stops it', () => {
  const become = (...changes: Partial<TeamRecord>[]) => {
    for (const more of changes) user.tasks.emit('teamsChanged', [{ id: 't', title: 'Вход', ...more } as TeamRecord])
  }
  const stopped = { state: 'paused', error: 'Приватные файлы изменились', hasOwnError: true } as const
  become(stopped)
  become({ state: 'running' }, { state: 'paused' })
  become({ state: 'running' }, { ...stopped, hasOwnError: false })
  expect(calls()).toEqual([0, 0, 0])

  become({ state: 'running' }, stopped, stopped)
  expect(calls()).toEqual([1, 1, 1])
  expect(user.cards()).toMatchObject([{ title: 'Вход', text: stopped.error, reason: 'error', target: { id: '' } }])
  become({ state: 'running' })
  expect(user.dropped()).toEqual([user.cards()[0]?.id])

  become(stopped)
  user.tasks.emit('taskGone', 't')
  expect(user.dropped()).toEqual(user.cards().map(({ id }) => id))
})

test("what the user himself does with a task calls nobody, unless it fails, and leaves the task's chat its voice", async () => {
  const task = { id: 't', title: 'Вход', chatId: 'c', events: [], result: 'Сделано' } as unknown as TaskRecord
  const become = async (...statuses: TaskRecord['status'][]) => {
    for (const status of statuses) user.tasks.emit('taskChanged', { ...task, status })
    await wait()
  }
  // Merged by itself.
  await become('running', 'ready', 'merging', 'done')
  expect(calls()).toEqual([1, 1, 1])
  await become('merging')
  await become('done', 'archiving', 'archived')
  await become('done')
  expect(calls()).toEqual([1, 1, 1])
  user.attention.attentionPush({ ...chat, reason: 'done' })
  expect(calls()).toEqual([2, 2, 2])
  await become('merging')
  user.tasks.emit('taskChanged', { ...task, status: 'paused', error: 'Конфликт' })
  await wait()
  expect(user.cards()[2]).toMatchObject({ text: 'Конфликт', reason: 'error' })
  // Its result stays accepted.
  await become('archiving')
  user.tasks.emit('taskChanged', { ...task, status: 'done', error: 'Команда archive не прошла' })
  await wait()
  expect(user.cards()[3]).toMatchObject({ text: 'Команда archive не прошла', reason: 'error' })
})

test('a window that is just loaded anew plays the call that came meanwhile, once', async () => {
  const { main, handlers } = user
  main.page.emit('navigated', { sameDocument: false })
  prompt('agent')
  user.report('agent', 'claude', answer('1'))
  await wait()
  expect(calls()).toEqual([0, 1, 1])
  for (let i = 0; i < 2; i++) handlers['notify:inView']('', main.page)
  expect(calls()).toEqual([1, 1, 1])
})
