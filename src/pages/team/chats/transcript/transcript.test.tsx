// @vitest-environment happy-dom

import { act, cleanup, fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { watchPointer } from '#pages/kit/ui'
import { renderPage } from '#pages/kit/ui/testing'
import { forgetTyped, useChatMetas, useChatSessions } from '#pages/model/chats'
import { stamped, thread } from '#pages/model/chats/testing'
import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { workspace } from '#pages/model/workspaces/testing'
import { type ChatEventBody, INTERRUPTED, NOBODY_ANSWERED, NOT_NEEDED, reduceChatEvents } from '#shared/programs/chats'
import { TASK_MODES } from '#shared/team/tasks'
import { placeOf, stepBack } from './drawn.ts'
import { openFile } from './open-file.ts'
import { ChatTranscript } from './transcript.tsx'

const turnId = 't'
const START: ChatEventBody = { type: 'turn.start', turnId, text: 'вопрос' }
const END: ChatEventBody<'turn.end'> = { type: 'turn.end', turnId, status: 'ok' }
const says = (text: string): ChatEventBody => ({ type: 'text.final', turnId, msgId: text, text })
const asks = (more: Partial<ChatEventBody<'permission.request'>>): ChatEventBody => ({
  type: 'permission.request',
  turnId,
  requestId: 'r',
  kind: 'command',
  toolName: 'Bash',
  title: 'Команда',
  ...more,
})
/** One tool for each sign: "+" went well, "-" failed, "." still runs. */
const tools = (signs: string): ChatEventBody[] =>
  [...signs].flatMap((sign, index): ChatEventBody[] => [
    { type: 'tool.start', turnId, toolId: `${index}`, name: 'Bash', verb: `шаг${index}`, arg: '' },
    ...(sign === '.' ? [] : [{ type: 'tool.finish' as const, turnId, toolId: `${index}`, ok: sign === '+' }]),
  ])

const viewOf = (events: ChatEventBody[]) =>
  reduceChatEvents(
    'c',
    events.map((event) => stamped(event)),
  )
const decide = vi.fn()
const implement = vi.fn()
const show = (...events: ChatEventBody[]) => showIn('', ...events)
const showIn = (root: string, ...events: ChatEventBody[]) =>
  renderPage(
    <ChatTranscript
      root={root}
      view={viewOf([START, ...events])}
      truncated={false}
      empty={null}
      decide={decide}
      implement={implement}
    />,
  )
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))
const type = (field: HTMLElement, value: string) => fireEvent.change(field, { target: { value } })

beforeEach(() => {
  fakeBridge()
  forgetTyped(() => true)
  vi.clearAllMocks()
})

test.each([
  ['+++', ['шаг0', 'шаг1', 'шаг2']],
  ['++++', ['+3 предыдущих инструмента', 'шаг3']],
  ['+-+-++', ['+5 предыдущих инструментов · 2 с ошибкой', 'шаг5']],
  ['+'.repeat(22), ['+21 предыдущий инструмент', 'шаг21']],
  ['++.++', ['шаг0', 'шаг1', 'шаг2', 'шаг3', 'шаг4']],
])('the tools %s', async (signs, rows) => {
  await show(...tools(signs))
  expect(screen.getAllByRole('button').map((row) => row.textContent)).toEqual(rows)
})

test.each<[ChatEventBody[], string]>([
  [[], 'Думает…'],
  [[says('а')], 'аРаботает…'],
  [[says('Готово, всё цело'), { ...END, text: 'Готово…' }], 'Готово, всё цело'],
  [[says('а'), { ...END, text: 'б' }], 'аб'],
  [[says('Нет сети'), { ...END, status: 'error', error: 'Нет сети' }], 'Нет сети'],
  [[{ ...END, status: 'error' }], 'Ход завершился ошибкой'],
  [
    [
      { type: 'thinking', turnId, msgId: 'm', text: 'хм', done: false },
      { ...END, status: 'stopped', error: 'Остановлено' },
    ],
    'ПодумалОстановлено',
  ],
  [
    [asks({}), { ...END, status: 'stopped', error: 'Прервано' }],
    'КомандаБез ответа · остановленоОстановлено · Прервано',
  ],
  [
    [
      asks({
        kind: 'question',
        title: 'Агент спрашивает',
        questions: [{ id: 'q', question: 'Какая база?', options: [] }],
      }),
      { ...END, status: 'stopped', error: 'Прервано' },
    ],
    'Агент спрашиваетБез ответа · остановленоКакая база?Остановлено · Прервано',
  ],
  [
    [asks({}), { type: 'permission.resolved', requestId: 'r', decision: { behavior: 'deny' }, by: 'auto' }, END],
    'КомандаОтклонено · правилом',
  ],
])('how a turn ends, case %#', async (events, text) => {
  expect((await show(...events)).textContent).toBe(`вопрос${text}`)
})

test('a refusal takes two presses, and carries its reason', async () => {
  await show(asks({}))
  expect(screen.queryByRole('status')).toBeNull()
  press('Отклонить…')
  press('Отклонить')
  type(screen.getByRole('textbox'), ' опасно ')
  press('Отклонить')
  press('Без замечания')
  fireEvent.click(screen.getByText('Разрешить на сессию'), { detail: 1 })
  fireEvent.click(screen.getByText('Разрешить'), { detail: 2 })
  expect(decide.mock.calls).toEqual([
    ...['Человек отказал', 'опасно', 'Человек отказал'].map((message) => ['r', { behavior: 'deny', message }]),
    ['r', { behavior: 'allow', forSession: true }],
  ])
})

test('what is to be allowed can be read as a whole', async () => {
  const query = 'select 1;\nselect 2;\nselect 3;\ndrop table users'
  await show(asks({ kind: 'tool', toolName: 'mcp__db__run', detail: 'select 1;', input: { query, tables: ['users'] } }))
  const card = screen.getByRole('region', { name: 'Команда' })
  expect(card.textContent).not.toContain('drop table')
  press('Здесь не всё. Показать целиком')
  expect(card.textContent).toContain(`query: ${query}\ntables: [\n  "users"\n]`)
})

test('the card of a command tells once what is to run, and why', async () => {
  const [command, reason] = ['npm install', 'Нужна сеть, чтобы поставить 12\u00a0пакетов']
  await show(asks({ toolName: 'item/commandExecution/requestApproval', detail: command, input: { command, reason } }))
  const card = screen.getByRole('region', { name: 'Команда' })
  expect([...card.querySelectorAll('p, pre')].map((part) => part.textContent)).toEqual([reason, command])
})

test.each([
  ['Bash', { command: 'ls', description: 'Файлы' }, 'ls'],
  ['Edit', { file_path: '/a.ts', old_string: 'a', new_string: 'b', replace_all: false }, '/a.ts'],
])('a card that shows all of %s offers no more', async (toolName, input, detail) => {
  await show(asks({ kind: 'tool', toolName, detail, input }))
  expect(screen.queryByText(/Показать целиком/)).toBeNull()
})

test('a request that comes after its turn can be answered', async () => {
  await show(END, asks({}))
  press('Разрешить')
  expect(decide).toHaveBeenCalledExactlyOnceWith('r', { behavior: 'allow' })
})

test('a request that its turn left open has no buttons, also when a new one has its id', async () => {
  await show(asks({}), END, { ...START, turnId: 'next' }, asks({ turnId: 'next', title: 'Другая команда' }))
  expect(screen.getAllByRole('button', { name: 'Разрешить' })).toHaveLength(1)
  expect(screen.getByRole('region', { name: 'Другая команда' }).textContent).toContain('Разрешить')
})

test('a click allows no request that has just come under the pointer', async () => {
  onTestFinished(watchPointer())
  const tell = (type: string, target: Element, timeStamp: number, detail = 0) => {
    const event = new MouseEvent(type, { bubbles: true, clientX: 5, clientY: 5, detail })
    fireEvent(target, Object.defineProperties(event, { timeStamp: { value: timeStamp } }))
  }
  await show(asks({}))
  tell('pointermove', document.body, 900_000)
  await show(asks({}), asks({ requestId: 'next' }))
  const allow = screen.getAllByRole('button', { name: 'Разрешить' })[1]!
  allow.getBoundingClientRect = () => new DOMRect(0, 0, 10, 10)
  tell('pointerover', allow, 901_000)
  tell('click', allow, 901_100, 1)
  expect(decide).not.toHaveBeenCalled()
  tell('click', allow, 902_000, 1)
  expect(decide).toHaveBeenCalledExactlyOnceWith('next', { behavior: 'allow' })
})

test('questions are answered all at once, by choices and own words', async () => {
  const question = (id: string, multiSelect?: true) => ({
    id,
    question: id,
    multiSelect,
    options: [{ label: `${id}1` }, { label: `${id}2` }],
  })
  await show(asks({ kind: 'question', questions: [question('а', true), question('б'), question('в')] }))
  const own = screen.getAllByRole('textbox')
  for (const label of ['а2', 'а1', 'б1']) fireEvent.click(screen.getByLabelText(label))
  type(own[0]!, 'и ещё')
  type(own[1]!, 'своё')
  type(own[2]!, '  ')
  press('Ответить')
  for (const label of ['в1', 'в2']) fireEvent.click(screen.getByLabelText(label))
  press('Ответить')
  expect(decide.mock.calls).toEqual([
    ['r', { behavior: 'allow', answers: { а: ['а2', 'а1', 'и ещё'], б: ['б1', 'своё'], в: 'в2' } }],
  ])
})

test('an answer that was begun is there when the user comes back, a secret is not, and neither outlives its question', async () => {
  const questions = ['база', 'пароль'].map((id) => ({ id, question: id, options: [{ label: 'Postgres' }] }))
  const asked = asks({ kind: 'question', questions: [questions[0]!, { ...questions[1]!, secret: true }] })
  const shown = () =>
    [screen.getAllByRole('radio'), ...screen.getAllByLabelText('Свой ответ')].flat() as HTMLInputElement[]
  const given = () => shown().map(({ type, checked, value }) => (type === 'radio' ? checked : value))
  await show(asked)
  fireEvent.click(shown()[0]!)
  type(shown()[2]!, 'версии 17')
  type(shown()[3]!, 'тайна')
  expect(given()).toEqual([true, false, 'версии 17', 'тайна'])
  await renderPage(null)
  await show(asked)
  expect(given()).toEqual([true, false, 'версии 17', ''])
  useChatSessions.getState().setDraft('c', 'и ещё')
  await show(asked, END)
  // Nobody has read it.
  expect(useChatSessions.getState().drafts.c).toBe('версии 17\n\nи ещё')
  await show(asked)
  expect(given()).toEqual([false, false, '', ''])
})

test('the reason of a refusal stays in its field, also when an earlier turn had the same request under the same id', async () => {
  const allowed = { type: 'permission.resolved', requestId: 'r', by: 'human', decision: { behavior: 'allow' } } as const
  useChatSessions.getState().setDraft('c', '')
  await show(asks({}), allowed, END, { ...START, turnId: 'next' }, asks({ turnId: 'next' }))
  press('Отклонить…')
  type(screen.getByRole('textbox'), 'сначала бэкап')
  press('Отклонить')
  expect(decide).toHaveBeenCalledExactlyOnceWith('r', { behavior: 'deny', message: 'сначала бэкап' })
  expect(useChatSessions.getState().drafts.c).toBeFalsy()
})

test('a request that a hook has answered is not called refused: it may have been allowed', async () => {
  const decision = { behavior: 'deny', message: NOT_NEEDED } as const
  const { textContent } = await show(asks({}), { type: 'permission.resolved', requestId: 'r', by: 'stop', decision })
  expect(textContent).toContain('Ответ не понадобился')
  expect(textContent).not.toContain('Отклонено')
})

test('remarks on a plan that is approved without them wait in the input', async () => {
  const asked = asks({ kind: 'plan', plan: 'План' })
  const resolved = { type: 'permission.resolved', requestId: 'r', by: 'human' } as const
  useChatSessions.getState().setDraft('c', '')
  await show(asked)
  press('Замечания к плану…')
  type(screen.getByRole('textbox'), 'без миграции')
  await show(asked, { ...resolved, decision: { behavior: 'allow' } })
  expect(useChatSessions.getState().drafts.c).toBe('без миграции')
})

test.each([
  { why: 'the time was up', by: 'human', message: NOBODY_ANSWERED, told: 'Без ответа' },
  { why: 'the turn was stopped', by: 'stop', message: undefined, told: 'Без ответа · остановлено' },
  { why: 'its program ended', by: 'auto', message: 'ход завершён', told: 'Без ответа · правилом' },
] as const)(
  'a question that was open when $why says so, and what was being typed goes on in the input',
  async (end) => {
    const questions = [{ id: 'q', question: 'Какая база?', options: [] }]
    const asked = asks({ kind: 'question', title: 'Агент спрашивает', questions })
    const decision = { behavior: 'deny', message: end.message } as const
    useChatSessions.getState().setDraft('c', '')
    await show(asked)
    type(screen.getByRole('textbox'), 'версии 17')
    const { textContent } = await show(asked, { type: 'permission.resolved', requestId: 'r', by: end.by, decision })
    expect(textContent).toContain(`Агент спрашивает${end.told}Какая база?`)
    expect(useChatSessions.getState().drafts.c).toBe('версии 17')
  },
)

const FAILED = { ...END, status: 'error' } as const

test('the last turn that failed can be sent again, and one that was cut off goes on', async () => {
  const chatSend = vi.fn(async () => ({ ok: true as const, turnId: 't2' }))
  fakeBridge({ chatSend })
  useChatMetas.getState().setAll([thread('c')])
  useChatSessions.getState().setDraft('c', 'черновик')
  await show({ ...FAILED, error: 'Нет связи.', failure: { kind: 'network' } })
  press('Повторить')
  await show({ ...END, status: 'stopped', error: INTERRUPTED })
  press('Продолжить')
  // What it has done already it must not do again.
  await show(...tools('+'), { ...FAILED, error: 'Нет связи.', failure: { kind: 'network' } })
  press('Продолжить')
  const goesOn = [{ text: 'Продолжай' }]
  expect(chatSend.mock.calls).toMatchObject([[{ chatId: 'c', text: 'вопрос' }], goesOn, goesOn])
  expect(useChatSessions.getState().drafts.c).toBe('черновик')
  // What the agent does by itself afterwards is no answer to it.
  const own = { ...START, turnId: 'own', text: '', source: 'self' } as const
  await show(FAILED, own, { ...END, turnId: 'own' })
  screen.getByText('Повторить')
  await show(FAILED, { ...START, turnId: 'next' })
  expect(screen.queryByText('Повторить')).toBeNull()
})

test('a turn that is sent again has the files of the user, and copies only of those that are gone', async () => {
  const chatSend = vi.fn(async () => ({ ok: true as const, turnId: 't2' }))
  const pathResolve = async (path: string) => ({ exists: path === '/project/a.ts', isDir: false, path })
  fakeBridge({ chatSend, pathResolve })
  useChatMetas.getState().setAll([thread('c')])
  const file = (name: string, source?: string) => ({
    name,
    path: `/copies/${name}`,
    mime: 'text/plain',
    size: 1,
    source,
  })
  const attachments = [file('a.ts', '/project/a.ts'), file('b.md', '/tmp/b.md'), file('c.png')]
  await show(END, { ...START, turnId: 'next', attachments }, { ...FAILED, turnId: 'next' })
  await act(async () => {
    press('Повторить')
    press('Повторить') // a double click
  })
  expect(chatSend).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ attachments: ['/project/a.ts', '/copies/b.md', '/copies/c.png'] }),
  )
})

test('of a turn of a task only what was asked is sent again: each turn gets the rules anew', async () => {
  const chatSend = vi.fn(async () => ({ ok: true as const, turnId: 't2' }))
  fakeBridge({ chatSend })
  useChatMetas.getState().setAll([thread('c')])
  const text = `${TASK_MODES.agent.instruction}\n\nвопрос\n\nYeltoCode task ${crypto.randomUUID()}. Work only here.`
  await show(END, { ...START, turnId: 'next', text }, { ...FAILED, turnId: 'next' })
  await act(async () => void press('Повторить'))
  expect(chatSend.mock.calls).toMatchObject([[{ text: 'вопрос' }]])
})

test('who is not signed in does that from the chat, and then sends his question again', async () => {
  let finish = (_: { ok: true }) => {}
  const programSignIn = vi
    .fn()
    .mockResolvedValueOnce({ ok: false, error: 'Вход отменён' })
    .mockReturnValueOnce(new Promise((resolve) => (finish = resolve)))
  const programSignInLink = vi.fn().mockResolvedValueOnce(undefined).mockResolvedValueOnce('https://login.example')
  const clipboardWrite = vi.fn(async () => {})
  fakeBridge({ programSignIn, programSignInLink, clipboardWrite })
  useChatMetas.getState().setAll([thread('c', { engine: 'codex' })])
  const failed = { ...FAILED, error: 'Codex не подключён.', failure: { kind: 'login' } } as const
  await show(failed)
  press('Войти')
  await screen.findByText('Codex не подключён. Вход отменён')
  press('Войти')
  // He looks at another chat meanwhile.
  cleanup()
  await show(failed)
  screen.getByText(/Завершите вход/)
  press('Скопировать ссылку')
  expect(clipboardWrite).toHaveBeenCalledExactlyOnceWith('https://login.example')
  finish({ ok: true })
  await screen.findByText('Вход выполнен.')
  screen.getByRole('button', { name: 'Повторить' })
  expect(programSignIn.mock.calls).toEqual([['codex'], ['codex']])
})

test('a revision of a plan can be implemented once the agent rests', async () => {
  const plan: ChatEventBody = { type: 'plan.revision', turnId, revision: 2, text: 'шаги' }
  await show(plan)
  expect(screen.queryByText('Реализовать')).toBeNull()
  await show(plan, END)
  press('Реализовать')
  expect(implement.mock.calls).toEqual([['Реализуй ревизию 2 плана:\n\nшаги']])
})

test('a reader who goes up is left there until he is back at the end, or somebody begins a new turn', async () => {
  await show()
  const box = screen.getByRole('region')
  let height = 1000
  let top = 0
  let width = 0
  Object.defineProperties(box, {
    clientHeight: { value: 100 },
    clientWidth: { get: () => width },
    scrollHeight: { get: () => height },
    scrollTop: { get: () => top, set: (wanted) => (top = Math.min(wanted, height - 100)) },
  })
  async function gapAfterGrowing(...events: ChatEventBody[]) {
    height += 50
    await show(...events)
    return height - 100 - top
  }
  function scrollBy(step: number) {
    fireEvent.wheel(box, { deltaY: step })
    top += step
    fireEvent.scroll(box)
  }
  expect(await gapAfterGrowing()).toBe(0)
  // In a narrower chat all texts are longer, and the browser keeps the first row in its place.
  width = 300
  height += 500
  top += 200
  fireEvent.scroll(box)
  expect(await gapAfterGrowing()).toBe(0)
  width = 0
  scrollBy(-2)
  expect(await gapAfterGrowing()).toBe(52)
  scrollBy(40)
  expect(await gapAfterGrowing()).toBe(62)
  scrollBy(60)
  expect(await gapAfterGrowing()).toBe(0)
  scrollBy(-300)
  const own: ChatEventBody[] = [END, { ...START, turnId: 'own', text: '', source: 'self' }]
  expect(await gapAfterGrowing(...own)).toBe(350)
  expect(await gapAfterGrowing(...own, { ...START, turnId: 'next' })).toBe(0)
})

test('going back through a long chat draws a bounded part each time, and reaches its first row', () => {
  const short = Array.from({ length: 40 }, (_, index) => ({ ...START, turnId: `s${index}` }))
  const { turns } = viewOf([...short, START, ...Array.from({ length: 40 }, (_, index) => says(`${index}`))])
  const end = stepBack(turns)
  const middle = stepBack(turns, end)
  const beginning = stepBack(turns, middle)
  expect(stepBack(turns, beginning)).toBe(beginning)
  expect([end, middle, beginning].map((start) => placeOf(turns, start))).toEqual([
    { turn: 40, row: 11 },
    { turn: 21, row: 0 },
    { turn: 0, row: 0 },
  ])
})

test('the beginning of a long chat is a press away', async () => {
  const chatLoad = vi.fn(() => new Promise<never>(() => {}))
  fakeBridge({ chatLoad })
  await renderPage(<ChatTranscript root="" view={viewOf([START])} truncated empty={null} decide={decide} />)
  press('Показать всё')
  expect(chatLoad).toHaveBeenCalledWith('c', false, true)
})

test.each([
  ['/shop/a.ts', 'shop files'],
  ['/shop/a.ts:12', 'shop files'],
  ['/shop/a.ts#L3', 'shop files'],
  ['/shop/my%20%D0%BF%D0%BB%D0%B0%D0%BD.ts:3', 'shop files'],
  ['/shopping/a.ts', 'notes files'],
  ['/elsewhere/a.png', 'other media'],
  ['/shop/film.avi', 'system'],
  ['/shop/folder', 'system'],
  ['/shop/gone', 'message'],
])('a link to %s opens in: %s', async (target, place) => {
  const opened: string[] = []
  fakeBridge({
    pathResolve: async (path) => ({ path, exists: !/gone|[:#%]/.test(path), isDir: path.endsWith('folder') }),
    async openPath() {
      opened.push('system')
      return ''
    },
    fsRead: () => new Promise<never>(() => {}),
  })
  useStore.setState({ workspaces: [workspace('other'), workspace('shop')], activeWorkspaceId: 'other' })
  await act(() => openFile(target, '/home/notes/'))
  if (screen.queryByText(/не найден/)) {
    opened.push('message')
    press('Закрыть')
  }
  const { workspaces } = useStore.getState()
  opened.push(...workspaces.flatMap(({ name, panes }) => panes.map(({ agent }) => `${name} ${agent}`)))
  expect(opened.join()).toBe(place)
})

test('files beside the project open where the chat belongs, and not each in a new workspace', async () => {
  fakeBridge({
    pathResolve: async (path) => ({ path, exists: true, isDir: false }),
    fsRead: () => new Promise<never>(() => {}),
  })
  useStore.setState({ workspaces: [workspace('other'), workspace('shop')], activeWorkspaceId: 'other' })
  const places = () => useStore.getState().workspaces.map(({ name, panes }) => `${name} ${panes.length}`)
  const task = { cwd: '/shop-worktrees/1', gitBranch: 'yelto/task-1', chosenFor: '/shop' }
  useChatMetas.setState({ metas: [thread('c', task)] })
  onTestFinished(() => useChatMetas.setState({ metas: [] }))
  await showIn('/shop-worktrees/1', says('[корзина](/shop-worktrees/1/cart.ts)'))
  await act(async () => fireEvent.click(screen.getByRole('link')))
  expect(places()).toEqual(['other 0', 'shop 1'])

  for (const path of ['/tmp/plan.md', '/home/me/.claude/notes.md']) await act(() => openFile(path, '/home/notes/'))
  expect(places()).toEqual(['other 0', 'shop 1', 'notes 1'])
})

test.each([
  ['external', false, 'system'],
  ['external', true, 'shop browser'],
  ['internal', false, 'shop browser'],
  ['internal', true, 'system'],
] as const)('with links set to %s, a click with Ctrl %s opens: %s', async (linkTarget, ctrlKey, place) => {
  const opened: string[] = []
  fakeBridge({ openExternal: async () => void opened.push('system') })
  useSettingsStore.setState(({ settings }) => ({ settings: { ...settings, linkTarget } }))
  useStore.setState({ workspaces: [workspace('other'), workspace('shop')], activeWorkspaceId: 'other' })
  useChromeStore.setState({ mode: 'chat' })
  await showIn('/shop/', says('[сайт](https://a.ru)'))
  fireEvent.click(screen.getByRole('link'), { ctrlKey })
  const { workspaces, activeWorkspaceId } = useStore.getState()
  opened.push(...workspaces.flatMap(({ name, panes }) => panes.map(({ agent }) => `${name} ${agent}`)))
  expect(opened.join()).toBe(place)
  // Where the page opens in the application, the user sees it.
  const inApp = place !== 'system'
  expect([activeWorkspaceId, useChromeStore.getState().mode]).toEqual(inApp ? ['shop', 'code'] : ['other', 'chat'])
})
