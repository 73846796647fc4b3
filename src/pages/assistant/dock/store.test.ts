// @vitest-environment happy-dom

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { takeHome, WAITS_FOR_AGENT, watchKeyboard } from '#pages/kit/keyboard'
import { setTyped, typedIn } from '#pages/model/chats'
import { useChromeStore } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { type AgentAnswer, type AgentPlan, type AgentRunEvent, SAY_PLAN_ID } from '#shared/assistant'
import { commandOf } from '../flow/command.ts'
import { loadChats, saveChats, type YeltChat } from './chats.ts'
import { navigateToTarget } from './navigate.ts'
import { activeChat, DOCK_INPUT, useYeltChat } from './store.ts'
import { fmtElapsed, fmtWhen, planAcknowledgement, yeltErrorText } from './texts.ts'

const plan = (more: Partial<AgentPlan> = {}): AgentPlan => ({
  planId: 'p1',
  source: 'router',
  confidence: 1,
  summary: 'Новый терминал',
  actions: [],
  needsConfirm: false,
  ...more,
})
const event = (more: Partial<AgentRunEvent>): AgentRunEvent => ({
  planId: 'p1',
  phase: 'step',
  step: 1,
  total: 1,
  text: '',
  ...more,
})

const bridge = {
  yeltSubmit: vi.fn(async (): Promise<AgentAnswer> => ({ plan: plan() })),
  yeltConfirm: vi.fn(async (): Promise<AgentAnswer> => ({ plan: plan() })),
  yeltCancel: vi.fn(),
}

const dock = () => useYeltChat.getState()
/** What the shown chat says, without the plans. */
const said = () => activeChat(dock()).messages.flatMap((message) => ('text' in message ? [message.text] : []))
const first = useYeltChat.getState()
const press = (place: Element) => place.dispatchEvent(new Event('pointerdown', { bubbles: true }))

beforeEach(() => {
  vi.clearAllMocks()
  fakeBridge(bridge)
  localStorage.clear()
  const chat = { id: 'c', title: '', createdAt: 1, updatedAt: 1, messages: [] }
  useYeltChat.setState({ ...first, chats: [chat], activeChatId: 'c', run: undefined, history: [] }, true)
  useChromeStore.setState({ mode: 'code' })
})

test('a command takes only its own text out of the input', async () => {
  setTyped(DOCK_INPUT, 'закрой все ')
  await dock().submit('новый терминал', 'voice')
  expect(typedIn(DOCK_INPUT)).toBe('закрой все ')
  await dock().submit('закрой все')
  expect(typedIn(DOCK_INPUT)).toBe('')
})

test('on the main canvas a command is about the project of the pane in which the user works', async () => {
  const workspaces = ['blog', 'shop'].map((id) => workspace(id, [pane(`claude-${id}`, { agent: 'claude' })]))
  useStore.setState({ workspaces, activeWorkspaceId: 'blog', screen: 'canvas' })
  onTestFinished(() => useStore.setState({ workspaces: [], activeWorkspaceId: undefined, screen: 'workspace' }))
  onTestFinished(takeHome({ paneId: 'claude-shop', focus() {} }))
  await dock().submit('скажи клоду запустить тесты')
  expect(bridge.yeltSubmit).toHaveBeenCalledWith(expect.objectContaining({ contextWorkspaceId: 'shop' }))
})

test.each([
  ['presses a pane', () => press(document.body)],
  ['presses something in a web page', () => dispatchEvent(new Event('webpress'))],
  ['goes to the place of a step', () => navigateToTarget({ paneId: 'b' })],
])('the screen follows the steps of a run until the user %s', async (_name, goOn) => {
  fakeBridge({ ...bridge, saveState: async () => undefined })
  onTestFinished(watchKeyboard())
  useStore.setState({ workspaces: [workspace('w', [pane('a'), pane('b')])], activeWorkspaceId: 'w' })
  onTestFinished(() => useStore.setState({ workspaces: [], activeWorkspaceId: undefined }))
  const dockPlace = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => dockPlace.remove())
  dockPlace.setAttribute(Object.keys(WAITS_FOR_AGENT)[0]!, '')
  const activeAfterStepIn = (paneId: string) => {
    dock().onEvent(event({ paneId }))
    return useStore.getState().workspaces[0]?.activePaneId
  }

  await dock().submit('раздай задачи')
  press(dockPlace)
  expect(activeAfterStepIn('b')).toBe('b')
  goOn()
  expect(activeAfterStepIn('a')).toBe('b')
  dock().setFollow(true)
  expect(activeAfterStepIn('a')).toBe('a')
})

test('events that overtake the answer follow the card of the plan', async () => {
  bridge.yeltSubmit.mockImplementationOnce(async () => {
    dock().onEvent(event({ planId: 'other', text: 'чужое' }))
    dock().onEvent(event({ text: 'Открываю терминал', paneId: 'a' }))
    dock().onEvent(event({ phase: 'done', text: 'Терминал открыт' }))
    return { plan: plan() }
  })
  await dock().submit('  новый терминал ')
  expect(activeChat(dock()).messages.map(({ kind }) => kind)).toEqual(['user', 'plan', 'step', 'agent'])
  expect(said()).toEqual(['новый терминал', 'Открываю терминал', 'Готово: терминал открыт'])
  expect(dock().run).toMatchObject({ busy: false, done: true, steps: 1 })
  expect(dock().history).toEqual(['новый терминал'])
})

test('a newer command stops the older run, and its late answer counts for nothing', async () => {
  await dock().submit('первая')
  let answerLate: (answer: AgentAnswer) => void = () => {}
  bridge.yeltSubmit.mockImplementationOnce(() => new Promise((resolve) => (answerLate = resolve)))
  const second = dock().submit('вторая')
  expect(bridge.yeltCancel).toHaveBeenCalledWith('p1')
  dock().cancel()
  answerLate({ plan: plan({ planId: 'p2' }) })
  await second
  expect(dock().run).toBeUndefined()
  expect(said()).toEqual(['первая', 'остановил предыдущую задачу — новая важнее', 'вторая', 'остановлено'])
})

test('a question about how things stand leaves the run alone, and any other command does not', async () => {
  const yeltBeside = vi.fn(async (command: string) => (command === 'статус' ? 'Касса — работает' : null))
  fakeBridge({ ...bridge, yeltBeside })
  await dock().submit('почини кассу')
  await dock().submit('статус')
  expect(said()).toEqual(['почини кассу', 'статус', 'Касса — работает'])
  expect(commandOf(dock().chats, 'c')).toBe('почини кассу')
  expect(bridge.yeltCancel).not.toHaveBeenCalled()
  dock().onEvent(event({ phase: 'done', text: 'Починил' }))
  expect(said().at(-1)).toBe('Готово: починил')

  let take: (answer: AgentAnswer) => void = () => {}
  bridge.yeltSubmit.mockImplementationOnce(() => new Promise((resolve) => (take = resolve)))
  const thoughtAbout = dock().submit('почини вход')
  await dock().submit('статус')
  take({ plan: plan() })
  await thoughtAbout
  expect(bridge.yeltCancel).not.toHaveBeenCalled()
  expect(dock().run?.busy).toBe(true)
  await dock().submit('почини корзину')
  expect(bridge.yeltCancel).toHaveBeenCalledOnce()
})

test('a plan that waits for the user can still be confirmed after he has asked how things stand', async () => {
  fakeBridge({ ...bridge, yeltBeside: async () => 'Касса — работает' })
  bridge.yeltSubmit.mockResolvedValueOnce({ plan: plan({ needsConfirm: true }) })
  await dock().submit('закрой все')
  await dock().submit('статус')
  expect(said()).toEqual(['закрой все', 'статус', 'Касса — работает'])
  expect(bridge.yeltCancel).not.toHaveBeenCalled()
  await dock().confirm()
  expect(bridge.yeltConfirm).toHaveBeenCalledWith('p1')
})

test('a command that was stopped stays so, also when one of its steps was still on its way', async () => {
  await dock().submit('новый терминал')
  dock().cancel()
  for (const phase of ['start', 'step'] as const) dock().onEvent(event({ phase, text: 'терминал создан' }))
  expect(dock().run).toMatchObject({ busy: false, error: 'остановлено' })
  expect(said()).toEqual(['новый терминал', 'остановлено'])
  dock().onEvent(event({ planId: SAY_PLAN_ID, text: 'Тесты прошли', say: true }))
  expect(said().at(-1)).toBe('Тесты прошли')
})

test('a newer command also stops one that is still thought about', async () => {
  bridge.yeltSubmit.mockImplementationOnce(() => new Promise(() => {}))
  void dock().submit('первая')
  await dock().submit('вторая')
  expect(bridge.yeltCancel).toHaveBeenCalledOnce()
  expect(said()).toEqual(['первая', 'вторая'])
})

test('where there is no room for all chats, the oldest are left out', () => {
  vi.useFakeTimers()
  const chats = [1, 2, 3, 4].map((n) => {
    const text = String(n).repeat(1_500_000)
    return { id: `c${n}`, title: '', createdAt: n, updatedAt: n, messages: [{ id: n, at: n, kind: 'note', text }] }
  }) as YeltChat[]
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem(key: string, value: string) {
      if (value.length > 5_000_000) throw new Error('QuotaExceededError')
      kept.set(key, value)
    },
  })
  saveChats({ chats, activeChatId: 'c1' })
  vi.runAllTimers()
  vi.useRealTimers()
  expect(loadChats().chats.map(({ id }) => id)).toEqual(['c1', 'c3', 'c4'])
  vi.unstubAllGlobals()
})

test('a new chat takes the place of the one that was used longest ago', () => {
  const chat = (place: number): YeltChat => ({
    id: `${place}`,
    title: '',
    createdAt: 100 - place,
    updatedAt: place === 39 ? 200 : 100 - place,
    messages: [{ kind: 'note', text: '', id: 1, at: 1 }],
  })
  useYeltChat.setState({ chats: Array.from({ length: 40 }, (_, place) => chat(place)), activeChatId: '39' })
  dock().newChat()
  const ids = dock().chats.map(({ id }) => id)
  expect([ids.length, ids.includes('39'), ids.includes('38')]).toEqual([40, true, false])
})

test('a dangerous plan runs only once it is confirmed, and its refusal is told', async () => {
  bridge.yeltSubmit.mockResolvedValueOnce({ plan: plan({ needsConfirm: true }) })
  await dock().submit('закрой все')
  expect(dock().run).toMatchObject({ busy: false, awaitingConfirm: true })
  bridge.yeltConfirm.mockResolvedValueOnce({ error: 'план не найден или устарел', code: 'invalid' })
  await dock().confirm()
  expect(said().at(-1)).toBe('план не найден или устарел')
  expect(dock().run).toMatchObject({ busy: false, awaitingConfirm: false, error: 'план не найден или устарел' })
})

test('with a command goes what was said in its chat before, and a plan gives way to remarks on it', async () => {
  const actions: AgentPlan['actions'] = [{ kind: 'closePane', pane: 'one', destructive: true }]
  bridge.yeltSubmit.mockResolvedValueOnce({ plan: plan({ needsConfirm: true, summary: 'Закрыть все', actions }) })
  await dock().submit('закрой все')
  await dock().submit('кроме второго')
  expect(bridge.yeltSubmit).toHaveBeenLastCalledWith(
    expect.objectContaining({
      text: 'кроме второго',
      before: `Человек: закрой все\nТы предложил план: Закрыть все\n${JSON.stringify(actions)}\n(план не выполнен)`,
    }),
  )
  expect(bridge.yeltCancel).toHaveBeenCalledWith('p1')
  dock().newChat()
  await dock().submit('статус')
  expect(bridge.yeltSubmit).toHaveBeenLastCalledWith(expect.objectContaining({ before: '' }))
})

test.each([
  ['the same chat', () => {}],
  ['a new chat', () => dock().newChat()],
])('a question in %s that ends the work of the agent brings its whole order and what he gave out', async (_, turn) => {
  await dock().submit('опубликуй сайт')
  dock().onEvent(event({ phase: 'done', text: 'Опубликовал' }))
  bridge.yeltSubmit.mockResolvedValueOnce({ plan: plan({ mode: 'agent' }) })
  await dock().submit(`сделайте регистрацию, вот письмо: ${'x'.repeat(2000)}, третий потом проверит`)
  dock().onEvent(event({ text: 'отдаю задачу панели', tool: 'task_assign', paneId: 'a', prompt: 'Сделай форму' }))
  for (let line = 1; line <= 15; line++) dock().onEvent(event({ text: `Жду ${line}`, say: true }))
  turn()
  await dock().submit('долго ещё?')
  const [[{ before }]] = bridge.yeltSubmit.mock.calls.slice(-1) as unknown as [[{ before: string }]]
  expect(before).toMatch(/^Человек: сделайте.+третий потом проверит\nТы отправил в панель a: Сделай форму\nТы: Жду 4\n/)
  expect(before).toMatch(/она не закончена/)
})

test('an order that has come to its end no longer goes along whole', async () => {
  bridge.yeltSubmit.mockResolvedValueOnce({ plan: plan({ mode: 'agent' }) })
  await dock().submit(`опубликуй сайт, вот письмо: ${'x'.repeat(5000)}`)
  dock().onEvent(event({ text: 'отправляю', paneId: 'a', prompt: 'Опубликуй' }))
  dock().onEvent(event({ phase: 'done', text: 'Опубликовал' }))
  await dock().submit('кто свободен?')
  const before = expect.stringMatching(/^Человек: опубликуй сайт.{700,800}…\nТы: Опубликовал$/)
  expect(bridge.yeltSubmit).toHaveBeenLastCalledWith(expect.objectContaining({ before }))
})

test('an answer to what the agent has asked on the way brings the whole order and what he gave out', async () => {
  const order = `сделай форму, вот письмо: ${'x'.repeat(2000)}, потом проверь и опубликуй`
  const last = () => (bridge.yeltSubmit.mock.calls.at(-1) as unknown as [{ before: string }])[0].before
  bridge.yeltSubmit.mockResolvedValue({ plan: plan({ mode: 'agent' }) })
  onTestFinished(() => void bridge.yeltSubmit.mockResolvedValue({ plan: plan() }))
  await dock().submit('проверь вход')
  dock().onEvent(event({ phase: 'done', text: 'Проверил http://localhost/?a=1' }))
  await dock().submit(order)
  dock().onEvent(event({ text: 'отдаю задачу панели', tool: 'task_assign', paneId: 'a', prompt: 'Сделай форму' }))
  dock().onEvent(event({ phase: 'done', text: 'Форма готова. Куда публиковать?' }))
  await dock().submit('на наш сервер')
  expect(last()).toContain(
    `Человек: ${order}\nТы отправил в панель a: Сделай форму\nТы: Форма готова. Куда публиковать?\n`,
  )
  expect(last()).toMatch(/работа продолжается/)

  dock().onEvent(event({ text: 'А в какую папку?', say: true }))
  dock().onEvent(event({ phase: 'done', text: 'Жду ответа.' }))
  await dock().submit('в www')
  expect(last()).toContain(order)
  await dock().submit('долго ещё?')
  expect(last()).toContain(order)
  expect(last()).toMatch(/Новое сообщение прервало/)
  expect(last()).not.toMatch(/закончил вопросом/)
  dock().onEvent(event({ phase: 'done', text: 'Опубликовал' }))
  await dock().submit('спасибо')
  expect(last()).not.toMatch(/опубликуй\n|работа продолжается/)
})

test('a plan that nobody confirms in time is over, and says so', async () => {
  vi.useFakeTimers()
  bridge.yeltSubmit.mockResolvedValueOnce({ plan: plan({ needsConfirm: true }) })
  await dock().submit('закрой все')
  await vi.advanceTimersByTimeAsync(120_000)
  vi.useRealTimers()
  expect(dock().run).toMatchObject({ awaitingConfirm: false, error: 'план устарел' })
  expect(said().at(-1)).toContain('повторите команду')
})

test('who has forbidden to ask a model is told what is understood without one', () => {
  expect(yeltErrorText('unparsed', 'не понял команду', true)).toContain('новый воркспейс')
  expect(yeltErrorText('unparsed', 'не понял команду', false)).toMatch(/выключен.*«новый терминал»/)
})

test('what ends unseen stays news until the dock opens', async () => {
  await dock().submit('новый терминал')
  useYeltChat.setState({ open: false })
  dock().onEvent(event({ phase: 'error', text: 'не вышло' }))
  expect(dock().run?.acked).toBe(false)
  dock().setOpen(true)
  expect(dock().run?.acked).toBe(true)
})

test('a chat at work cannot be deleted, and the last one leaves an empty one', async () => {
  await dock().submit('новый терминал')
  dock().deleteChat('c')
  expect(dock().activeChatId).toBe('c')
  dock().onEvent(event({ phase: 'done' }))
  dock().deleteChat('c')
  expect(dock().chats).toMatchObject([{ title: '', messages: [] }])
})

test('a spoken command is answered aloud, by the system when there is no key', async () => {
  const spoken: string[] = []
  const speechSynthesis = {
    getVoices: () => [{ lang: 'ru-LV' }, { lang: 'ru-RU' }],
    speak: ({ text }: { text: string }) => void spoken.push(text),
    cancel() {},
  }
  vi.stubGlobal('speechSynthesis', speechSynthesis)
  vi.stubGlobal(
    'SpeechSynthesisUtterance',
    class {
      constructor(readonly text: string) {}
    },
  )
  const actions = [{ kind: 'createPane' as const, workspaceId: 'w', background: true, agent: 'codex' as const }]
  bridge.yeltSubmit.mockResolvedValueOnce({ plan: plan({ actions }) })
  await dock().submit('открой кодекс', 'voice')
  dock().onEvent(event({ text: 'Открываю', say: true }))
  dock().onEvent(event({ phase: 'done', text: 'Открыл `codex`' }))
  await vi.waitFor(() => expect(spoken).toEqual(['Открою Codex в этом проекте.', 'Открываю', 'Готово: открыл codex']))
  expect(bridge.yeltSubmit).toHaveBeenCalledWith(expect.objectContaining({ source: 'voice' }))
  await dock().submit('открой кодекс')
  dock().onEvent(event({ phase: 'done', text: 'Открыл' }))
  expect(spoken).toHaveLength(3)
  vi.unstubAllGlobals()
})

test.each<[string, Partial<AgentPlan>]>([
  ['Подтвердите действие в беседе: «Новый терминал».', { needsConfirm: true, mode: 'agent' }],
  ['', { mode: 'agent' }],
  ['Новый терминал', { source: 'brain' }],
  ['', {}],
  ['Передам задачу в выбранную панель агента.', { actions: [{ kind: 'sendPrompt', pane: 'a', text: 'т' }] }],
  [
    'Создам воркспейс «Бот» и открою в нём нужные панели.',
    { actions: [{ kind: 'createWorkspace', name: 'Бот', panes: [{ agent: 'claude' }] }] },
  ],
])('a spoken command hears "%s"', (line, given) => expect(planAcknowledgement(plan(given))).toBe(line))

test('times', () => {
  expect([0, 65_000, 3_725_000].map(fmtElapsed)).toEqual(['0:00', '1:05', '1 ч 02'])
  const now = new Date(2026, 4, 10, 9, 5).getTime()
  const hours = [0, 12, 60].map((ago) => fmtWhen(now - ago * 3_600_000, now))
  expect(hours).toEqual(['сегодня 09:05', 'вчера 21:05', '07.05 21:05'])
})
