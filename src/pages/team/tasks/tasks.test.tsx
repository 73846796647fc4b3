// @vitest-environment happy-dom

import { fireEvent, screen, within } from '@testing-library/react'
import { act, useEffect } from 'react'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { button, fill, isDisabled, press, renderPage, tick } from '#pages/kit/ui/testing'
import { useChatMetas } from '#pages/model/chats'
import { useEnginesStore } from '#pages/model/programs'
import { useStore } from '#pages/model/workspaces'
import { workspace } from '#pages/model/workspaces/testing'
import { type ChatMeta, EMPTY_USAGE, type LoadedChat } from '#shared/programs/chats'
import type { DetectedEngine } from '#shared/programs/engines'
import { failureText } from '#shared/programs/harness'
import type { ExecutionSummary } from '#shared/team/executor'
import {
  emptyWorkspaceConfig,
  type TaskCreateInput,
  type TaskRecord,
  type TeamCreateInput,
  type TeamRecord,
  type WorkspaceProfile,
} from '#shared/team/tasks'
import { Board } from './board/board.tsx'
import { followTasks, useBoard } from './board/board-store.ts'
import { lastDraft } from './form/draft.ts'
import { tasksPart } from './part.ts'

function FollowedBoard() {
  useEffect(followTasks, [])
  return <Board />
}

const profile: WorkspaceProfile = {
  checkpoint: 'abcdef0123456789',
  present: true,
  config: emptyWorkspaceConfig(),
  copies: [],
  digest: 'd1',
}

const happened = (...messages: string[]) =>
  messages.map((message, index) => ({ seq: index + 1, at: 1, type: 'queued' as const, message }))

const task = (id: string, part: Partial<TaskRecord> = {}): TaskRecord => ({
  id,
  version: 1,
  requestHash: '',
  root: '/app',
  title: id,
  instruction: 'Сделай',
  engine: 'codex',
  mode: 'agent',
  teamMode: 'solo',
  quality: { commands: ['npm test'], timeoutMs: 1, maxFixAttempts: 3 },
  autoMerge: true,
  target: { kind: 'local' },
  status: 'queued',
  createdAt: 1,
  updatedAt: 1,
  fixAttempts: 0,
  events: happened('Создана'),
  chatId: `chat-${id}`,
  workspaceProfile: profile,
  ...part,
})

const team = (id: string, part: Partial<TeamRecord> = {}): TeamRecord => ({
  id,
  version: 1,
  requestHash: '',
  title: id,
  mode: 'swarm',
  state: 'queued',
  parentTaskId: id,
  steps: [],
  events: [],
  createdAt: 1,
  updatedAt: 1,
  ...part,
})

const withConfig = (config: Partial<WorkspaceProfile['config']>): WorkspaceProfile => ({
  ...profile,
  config: { ...profile.config, ...config },
})

let tasks: TaskRecord[]
let teams: TeamRecord[]
let pages: FakeBridge

const talk = [
  { type: 'permission.request', requestId: 'r', questions: [{ id: 'q', question: 'Какая база данных?' }] },
  { type: 'permission.resolved', requestId: 'r', decision: { behavior: 'allow', answers: { q: 'SQLite' } } },
]

const called = { id: 'n', kind: 'chat' as const, refId: 'chat-B', title: 'B', ts: 1, seen: false }

const bridge = {
  tasksList: vi.fn(async () => tasks),
  teamsList: vi.fn(async () => teams),
  taskDetails: vi.fn(async (id: string) => tasks.find((each) => each.id === id)!),
  taskRecoveryIssues: vi.fn(async () => []),
  attentionList: vi.fn(async () => [
    { ...called, reason: 'done' as const, text: 'Готово' },
    { ...called, reason: 'question' as const, text: 'Агент спрашивает: Какая база данных?' },
  ]),
  chatLoad: vi.fn(async () => ({ events: talk }) as unknown as LoadedChat),
  taskCreate: vi.fn(async ({ id }: TaskCreateInput) => task(id)),
  teamCreate: vi.fn(async ({ task: { id } }: TeamCreateInput) => team(id)),
  taskStart: vi.fn(),
  taskStop: vi.fn(),
  taskMerge: vi.fn(),
  taskArchive: vi.fn(),
  taskRemove: vi.fn(),
  tasksOnlyInCopies: vi.fn(async () => ['notes.txt']),
  taskChangeMode: vi.fn(),
  taskModeProfile: vi.fn(async () => profile),
  taskWorkspace: vi.fn(async () => profile),
  taskOrphanCandidates: vi.fn(),
  taskCleanupCandidate: vi.fn(),
  executionOperations: vi.fn(async (): Promise<ExecutionSummary[]> => []),
  executionReconnect: vi.fn(),
  executionReview: vi.fn(),
  openExternal: vi.fn(),
}

const unfold = (summary: string | RegExp) =>
  act(async () => {
    const fold = screen.getByText(summary).closest('details')!
    fold.open = true
    fireEvent(fold, new Event('toggle'))
  })
const alertText = () => screen.queryByRole('alert')?.textContent

beforeEach(() => {
  vi.clearAllMocks()
  tasks = []
  teams = []
  pages = fakeBridge(bridge)
  useBoard.setState(useBoard.getInitialState())
  for (const key of lastDraft.keys()) lastDraft.set(key)
  useStore.setState({ workspaces: [workspace('w', [], { root: '/app' })] })
})

/** The buttons of the one card, without the folds. */
const buttonsOf = (title: string) =>
  within(screen.getByRole('article', { name: title }))
    .getAllByRole('button')
    .map(({ textContent }) => textContent)

const CHAT = 'Чат и изменения'
const MESSAGE = 'Написать агенту…'
const MODE = 'Сменить режим…'
const ARCHIVE = 'В архив…'
const REMOVE = 'Удалить…'

test.each<[what: string, part: Partial<TaskRecord>, buttons: string[]]>([
  ['queued', {}, ['Запустить', MODE, CHAT, 'Проверить', ARCHIVE, REMOVE]],
  ['queued, only to be read', { mode: 'plan' }, ['Запустить', MODE, CHAT, ARCHIVE, REMOVE]],
  ['queued until its agent has a place', { waits: true }, [CHAT, 'Стоп']],
  ['queued until a limit is reset', { waits: true, error: 'Лимит исчерпан' }, [CHAT, 'Запустить', 'Стоп']],
  ['going back to its agent', { status: 'paused', waits: true, error: 'Не прошла проверка' }, [CHAT, 'Стоп']],
  ['ready', { status: 'ready' }, ['Принять', MODE, CHAT, MESSAGE, 'Продолжить', 'Проверить', ARCHIVE, REMOVE]],
  ['running', { status: 'running' }, [CHAT, 'Стоп']],
  ['merging', { status: 'merging' }, [CHAT]],
  ['merged', { status: 'done', mergedCommit: 'c' }, [CHAT, ARCHIVE, REMOVE]],
  ['archived', { status: 'archived' }, [CHAT, 'Восстановить', REMOVE]],
  [
    'failed in its set-up',
    {
      status: 'failed',
      chatId: undefined,
      workspace: { root: '', worktree: '', branch: 'b', targetBranch: '', checkpoint: '' },
      workspaceProfile: withConfig({ setup: ['npm ci'] }),
    },
    ['Продолжить setup…', ARCHIVE, REMOVE],
  ],
  ['cut off in its creation', { status: 'paused', chatId: undefined }, ['Продолжить', ARCHIVE, REMOVE]],
  [
    'with a project to run',
    { status: 'done', workspaceProfile: withConfig({ run: 'npm start' }) },
    [MODE, CHAT, 'Запустить проект', ARCHIVE, REMOVE],
  ],
  ['with a running preview', { status: 'done', preview: { state: 'running' } }, [CHAT, 'Остановить run']],
])('a task that is %s offers what it can do', async (_what, part, buttons) => {
  tasks = [task('T', part)]
  await renderPage(<FollowedBoard />)
  expect(buttonsOf('T')).toEqual(buttons)
})

test('changes are laid over the list, and a list that is older than them takes nothing back', async () => {
  tasks = [task('B', { createdAt: 2 }), task('A')]
  await renderPage(<FollowedBoard />)
  const running = task('A', { status: 'running', events: happened('Создана', 'Пошла') })
  await act(async () => pages.emit('onTasksChanged', [running, task('C', { createdAt: 3 })]))
  const titlesIn = (column: string) =>
    within(screen.getByRole('region', { name: column }))
      .queryAllByRole('article')
      .map((card) => card.getAttribute('aria-label'))
  expect([titlesIn('Очередь'), titlesIn('Работа')]).toEqual([['C', 'B'], ['A']])
  tasks = [task('C', { createdAt: 3 }), ...tasks]
  tasks[1] = task('B', { status: 'ready', createdAt: 2 })
  await act(async () => pages.emit('onTasksChanged', [tasks[1]!]))
  await press('Принять')
  expect(titlesIn('Работа')).toEqual(['A'])
})

test('a board whose tasks could not be read shows them once the executor answers', async () => {
  tasks = [task('A')]
  bridge.tasksList.mockRejectedValueOnce(new Error('Исполнитель не запустился'))
  await renderPage(<FollowedBoard />)
  expect([alertText(), screen.queryByRole('article', { name: 'A' })]).toEqual(['Исполнитель не запустился', null])
  await act(async () => pages.emit('onTasksChanged', []))
  expect(alertText()).toBeUndefined()
  screen.getByRole('article', { name: 'A' })
  await act(async () => pages.emit('onTasksChanged', []))
  expect(bridge.tasksList).toHaveBeenCalledTimes(2)
})

test('one action runs at a time, and its failure is told', async () => {
  tasks = [task('T', { status: 'ready' })]
  let refuse = (_reason: Error) => {}
  bridge.taskMerge.mockReturnValue(new Promise((_, reject) => (refuse = reject)))
  await renderPage(<FollowedBoard />)
  await press('Принять')
  expect(isDisabled(button('Принять'))).toBe(true)
  expect(isDisabled(button(CHAT))).toBe(false)
  await act(async () => refuse(new Error('Ветка изменилась')))
  expect(alertText()).toBe('Ветка изменилась')
  expect(isDisabled(button('Принять'))).toBe(false)
})

test('an agent can be stopped while another action has no answer', async () => {
  tasks = [task('a'), task('b', { status: 'running' })]
  bridge.taskStart.mockReturnValueOnce(new Promise(() => {}))
  await renderPage(<FollowedBoard />)
  await press('Запустить')
  expect(isDisabled(button('Запустить'))).toBe(true)
  expect(button('Новая задача').getAttribute('aria-description')).toMatch(/^Подождите/)
  await press('Стоп')
  expect(bridge.taskStop).toHaveBeenCalledWith('b')
})

test('a card tells when its agent waits for an answer, and what it asks', async () => {
  tasks = [task('A', { status: 'running' }), task('B', { status: 'running' })]
  await renderPage(<FollowedBoard />)
  await act(async () => useChatMetas.getState().setAll([{ id: 'chat-B', status: 'needs_you' } as ChatMeta]))
  const statusOf = (title: string) => screen.getByRole('article', { name: title }).querySelector('small')?.textContent
  expect(['A', 'B'].map(statusOf)).toEqual(['Агент работает · Агент', 'Ждёт вас · Агент'])
  within(screen.getByRole('article', { name: 'B' })).getByText('Агент спрашивает: Какая база данных?')
})

test('a card does not lead to a chat that the user has deleted', async () => {
  tasks = [task('A'), task('B')]
  await renderPage(<FollowedBoard />)
  await act(async () => useChatMetas.getState().setAll([{ id: 'chat-B' } as ChatMeta]))
  const leadsToChat = (title: string) =>
    !isDisabled(within(screen.getByRole('article', { name: title })).getByRole('button', { name: CHAT }))
  expect(['A', 'B'].filter(leadsToChat)).toEqual(['B'])
})

test('a card tells when the user is asked something before its task begins', async () => {
  tasks = [task('A'), task('B', { status: 'archived' })]
  let begin = () => {}
  bridge.taskStart.mockReturnValueOnce(new Promise<void>((resolve) => (begin = resolve)))
  // Nobody was there to hear that it was answered.
  useBoard.setState({ question: 'Доверяете папке «old»?' })
  await renderPage(<FollowedBoard />)
  await press('Запустить')
  const shown = () => screen.getAllByRole('article').map((card) => card.querySelector('small')?.textContent)
  expect(shown()).toEqual(['В очереди · Агент', 'В архиве · Агент'])
  for (const [question, status] of [
    ['Доверяете папке «app»?', 'Ждёт вас'],
    ['', 'В очереди'],
  ] as const) {
    await act(async () => pages.emit('onTaskQuestion', question))
    expect(shown()).toEqual([`${status} · Агент`, 'В архиве · Агент'])
  }
  await act(async () => begin())
})

test('an archive confirmation is open on one card, and stays after a refusal', async () => {
  tasks = [task('A'), task('B', { workspaceProfile: withConfig({ archive: ['make clean'] }) })]
  bridge.taskArchive.mockRejectedValueOnce(new Error('Занято'))
  await renderPage(<FollowedBoard />)
  for (const title of ['A', 'B']) {
    const card = within(screen.getByRole('article', { name: title }))
    await act(async () => card.getByRole('button', { name: ARCHIVE }).click())
  }
  screen.getByText('make clean')
  await press('Подтвердить архивирование')
  expect(alertText()).toBe('Занято')
  await press('Подтвердить архивирование')
  expect(bridge.taskArchive.mock.calls).toEqual([['B'], ['B']])
  expect(screen.queryByText('make clean')).toBeNull()
})

test('a task goes once its user has seen which files go with it, also those that came meanwhile', async () => {
  tasks = [task('A')]
  await renderPage(<FollowedBoard />)
  await press(REMOVE)
  screen.getByText('notes.txt')
  const more = ['notes.txt', 'later.txt']
  bridge.tasksOnlyInCopies.mockResolvedValueOnce(more).mockResolvedValueOnce(more)
  await press('Удалить задачу')
  screen.getByText(/later\.txt/)
  expect(bridge.taskRemove).not.toHaveBeenCalled()
  await press('Удалить задачу')
  expect(bridge.taskRemove.mock.calls).toEqual([['A', true]])
  await act(async () => pages.emit('onTasksGone', ['A']))
  expect(screen.queryByRole('article')).toBeNull()
})

test('the tasks of a team show while it is selected, and wait until it launches them', async () => {
  const step = { instruction: '', engine: 'codex' as const, dependsOn: [], readOnly: false }
  const steps = [
    { ...step, id: 'a', title: 'Первый', taskId: 'R1', launched: true },
    { ...step, id: 'b', title: 'Второй', taskId: 'R2', dependsOn: ['a'] },
    { ...step, id: 'c', title: 'Третий', taskId: 'R3', dependsOn: ['a', 'gone'] },
  ]
  teams = [team('t', { title: 'Все', mode: 'orchestrator', state: 'paused', steps })]
  tasks = [task('R1', { ownerTeamId: 't' }), task('R2', { ownerTeamId: 't' })]
  await renderPage(<FollowedBoard />)
  expect(screen.queryByRole('article', { name: 'R1' })).toBeNull()
  await press('Задачи ролей')
  expect(buttonsOf('R1')).toContain('Запустить')
  expect(buttonsOf('R2')).toEqual([CHAT, ARCHIVE])
  await unfold('Граф и журнал')
  screen.getByText('Второй (codex) · В очереди · после Первый')
  screen.getByText('Третий (codex) · ожидает · после Первый, gone')
})

test.each([
  ['has a result that the user accepts himself', 'running', { status: 'ready', autoMerge: false }],
  ['asks', 'running', { status: 'running' }, 'needs_you'],
  ['has ended its turn with a question', 'running', { status: 'paused', asks: true }],
  ['is merged in a moment', 'running', { status: 'ready' }, 'idle', null],
  ['has a doubtful result', 'paused', { status: 'ready' }],
  ['was cut off', 'paused', { status: 'paused', cutOff: true }, 'idle', null],
  ['was stopped before its merge', 'paused', { status: 'ready', cutOff: true }, 'idle', null],
  ['has failed', 'paused', { status: 'paused' }],
] as const)(
  'a team whose hidden role %s tells when that waits for the user',
  async (...[, state, part, chat, told]) => {
    const steps = [{ id: 'a', title: 'Сборка', taskId: 'R', launched: true }] as TeamRecord['steps']
    teams = [team('t', { title: 'Все', state, steps })]
    tasks = [task('R', { ownerTeamId: 't', ...part })]
    await renderPage(<FollowedBoard />)
    await act(async () => useChatMetas.getState().setAll([{ id: 'chat-R', status: chat } as ChatMeta]))
    expect(screen.queryByText(/^Ждёт вас/)?.textContent).toBe(told === null ? undefined : 'Ждёт вас · Сборка')
  },
)

test('of many tasks each is found by its words, also a role whose team is not selected, and ended teams stand among them', async () => {
  tasks = Array.from({ length: 300 }, (_, index) =>
    task(`Задача ${index}`, { status: 'done', createdAt: 1000 - index }),
  )
  tasks.push(task('Роль', { ownerTeamId: 't', instruction: 'Исправь корзину' }), task('t', { ownerTeamId: 't' }))
  teams = [team('t', { title: 'Магазин', state: 'done', createdAt: 2000 })]
  await renderPage(<FollowedBoard />)
  const cards = (column?: string) =>
    within(column ? screen.getByRole('region', { name: column }) : document.body)
      .queryAllByRole('article')
      .map((card) => card.getAttribute('aria-label'))
  expect(cards('Готово').slice(0, 2)).toEqual(['Магазин', 'Задача 0'])
  expect(cards().length).toBeLessThan(50)
  for (const [words, found] of [
    ['задача 271', ['Задача 271']],
    ['КОРЗИНУ исправь', ['Роль']],
    ['магазин', ['Магазин']],
    ['нет такой', []],
  ] as const) {
    await fill('Найти задачу', words)
    expect(cards()).toEqual(found)
  }
  screen.getByText('Ничего не найдено.')
})

test.each<[what: string, taken: Partial<TaskRecord>]>([
  ['begins at once', { status: 'running', turnId: 'turn' }],
  ['waits for a place', { status: 'queued', waits: true }],
])('what the user writes on a card goes to its agent, also when that %s', async (_what, taken) => {
  tasks = [task('T', { status: 'ready' })]
  await renderPage(<FollowedBoard />)
  await press('Написать агенту…')
  await fill('Что передать агенту', ' Кнопка должна быть синей ')
  for (const status of ['paused', 'ready'] as const) {
    bridge.taskStart.mockResolvedValueOnce(task('T', { status, error: 'Нет связи' }))
    await press('Отправить')
    expect(alertText()).toBe('Нет связи')
  }
  bridge.taskStart.mockResolvedValueOnce(task('T', taken))
  await press('Отправить')
  expect(bridge.taskStart.mock.calls).toEqual(Array(3).fill(['T', 'Кнопка должна быть синей']))
  expect(screen.queryByLabelText('Что передать агенту')).toBeNull()
})

const ran = (ok: boolean) => [{ command: 'npm test', ok, output: '', durationMs: 1 }]
const candidate = { worktree: '', commit: 'b', sourceCommit: '', baseCommit: 'a', targetBranch: '' }
const order = { instruction: 'Исправь' }

test.each<[what: string, part: Partial<TaskRecord>, advice: RegExp | undefined, next: string]>([
  ['a refused merge', { checks: ran(true), candidate }, /^Когда причина устранена, нажмите «Проверить»/, 'Проверить'],
  ['a check that could not begin', { checks: [] }, /^Когда причина устранена, нажмите «Проверить»/, 'Проверить'],
  ['a check that was cut off', { checks: [], cutOff: true }, /^Агент уже закончил.* «Проверить»/, 'Проверить'],
  ['a turn that was cut off', { cutOff: true }, undefined, 'Продолжить'],
  ['a turn that ended with a question', { asks: true }, undefined, 'Написать агенту…'],
  ['an unheard message', { checks: ran(true), cutOff: true, order }, /^Агент ещё не получил/, 'Продолжить'],
  [
    'a failed check',
    { checks: ran(false), candidate, order },
    /^Не прошла команда «npm test».*«Сменить режим…»/,
    'Продолжить',
  ],
  ['a conflict', { checks: [], candidate, order }, /^«Продолжить» вернёт задачу агенту/, 'Продолжить'],
  ['a question', { checks: [], order: { ...order, unsavedAt: 'c1', heard: true } }, /«Проверить»/, 'Написать агенту…'],
  ['a stopped message to a finished task', { status: 'ready', order }, /^Агент ещё не получил.*или примите/, 'Принять'],
])('after %s the card says what to press', async (_what, part, advice, next) => {
  tasks = [task('T', { status: 'paused', ...part })]
  await renderPage(<FollowedBoard />)
  const said = screen.getByRole('article').querySelectorAll('p')[1]?.textContent
  if (advice) expect(said).toMatch(advice)
  else expect(said).toBeUndefined()
  expect(buttonsOf('T')[0]).toBe(next)
})

test('a card goes on to say why the result was not accepted by itself, and says it once', async () => {
  const doubt = 'Проверки прошли, но отвечал другой сервер.'
  const doubted = (...events: string[]) =>
    task('T', { status: 'ready', candidate: { ...candidate, doubt }, events: happened(...events) })
  tasks = [doubted(doubt)]
  await renderPage(<FollowedBoard />)
  screen.getByText(doubt)
  await act(async () => pages.emit('onTasksChanged', [doubted(doubt, 'Предпросмотр остановлен')]))
  screen.getByText('Предпросмотр остановлен')
  screen.getByText(doubt)
})

test('who is signed out of the program of a task can sign in on its card', async () => {
  const programSignIn = vi.fn(async () => ({ ok: true as const }))
  fakeBridge({ ...bridge, programSignIn, programSignInLink: async () => '' })
  tasks = [task('T', { status: 'paused', events: happened(failureText('claude', { kind: 'login' })) })]
  await renderPage(<FollowedBoard />)
  await press('Войти')
  expect(programSignIn).toHaveBeenCalledWith('claude')
  screen.getByText('Вход выполнен.')
})

test('usage and ports say what is known', async () => {
  const port = { name: 'web', port: 3000, env: 'YELTO_PORT_WEB' }
  tasks = [
    task('T', {
      preview: { state: 'running' },
      allocatedPorts: [port, { ...port, name: 'api', port: 3001, reachable: true }],
      usage: { ...EMPTY_USAGE, inputTokens: 20, cacheReadTokens: 5, costUsd: 0.5, costSource: 'estimate' },
    }),
  ]
  await renderPage(<FollowedBoard />)
  screen.getByText('25 токенов · ≈ $0,50')
  expect(isDisabled(button('web :3000 · ожидание'))).toBe(true)
  await press('api :3001 ✓')
  expect(bridge.openExternal).toHaveBeenCalledWith('http://localhost:3001')
})

async function fillForm() {
  await press('Новая задача')
  screen.getByText(/^Если тестов нет, подойдёт /)
  await fill('Что нужно сделать', 'Файл')
  await fill('Название', 'Привет')
  await fill('Команды проверки — по одной на строку', ' npm ci \n\n npm test')
  await tick(/^Подтверждаю команды/)
}
const submit = () => act(async () => void fireEvent.submit(document.querySelector('form')!))

test('what a project lacked is no longer told once it has it', async () => {
  const ready = { root: '/app', digest: 'd', state: 'repository' as const, checkpoint: 'c', files: [] }
  fakeBridge({ ...bridge, projectSetupInspect: async () => ready })
  bridge.taskCreate.mockRejectedValueOnce(new Error('Нужен Git-проект с первым коммитом'))
  await renderPage(<FollowedBoard />)
  await fillForm()
  await submit()
  expect(alertText()).toMatch(/^Нужен Git/)
  await press(/^Нет Git/)
  await press('Использовать изолированные задачи')
  expect(alertText()).toBeUndefined()
})

test('a task that was begun waits in the form while the user looks at something else', async () => {
  await renderPage(<FollowedBoard />)
  await fillForm()
  await renderPage(<p>Воркспейс</p>)
  await renderPage(<FollowedBoard />)
  const textIn = (label: string) => screen.getByLabelText<HTMLInputElement>(label).value
  expect(textIn('Что нужно сделать')).toBe('Файл')
  await tick(/^Подтверждаю команды/)
  await submit()
  expect(bridge.taskCreate).toHaveBeenCalledTimes(1)
  await press('Новая задача')
  expect([textIn('Что нужно сделать'), textIn('Команды проверки — по одной на строку')]).toEqual([
    '',
    ' npm ci \n\n npm test',
  ])
})

test('a task that is made while the user looks elsewhere leaves the form to which he has come back', async () => {
  let made = (_task: TaskRecord) => {}
  bridge.taskCreate.mockReturnValueOnce(new Promise<TaskRecord>((resolve) => (made = resolve)))
  await renderPage(<FollowedBoard />)
  await fillForm()
  await submit()
  await renderPage(<p>Воркспейс</p>)
  await renderPage(<FollowedBoard />)
  expect(screen.getByLabelText<HTMLInputElement>('Название').value).toBe('Привет')
  await act(async () => made(task('T')))
  expect(screen.queryByLabelText('Название')).toBeNull()
  await press('Новая задача')
  expect(screen.getByLabelText<HTMLInputElement>('Название').value).toBe('')
})

test('a failed creation is repeated under its id, and any edit makes another one', async () => {
  bridge.taskCreate.mockRejectedValueOnce(new Error('Нет коммита'))
  await renderPage(<FollowedBoard />)
  await fillForm()
  await submit()
  expect(alertText()).toBe('Нет коммита')
  await submit()
  const [first, second] = bridge.taskCreate.mock.calls.map(([input]) => input)
  expect(second).toEqual(first)
  expect(first).toMatchObject({
    execution: 'background',
    autoMerge: true,
    permissionMode: 'acceptEdits',
    confirmedQuality: true,
    quality: { commands: ['npm ci', 'npm test'], timeoutMs: 1_800_000, maxFixAttempts: 3 },
  })
  expect(screen.queryByRole('button', { name: 'Создать задачу' })).toBeNull()
  await press('Новая задача')
  expect(screen.getByLabelText<HTMLSelectElement>('Проект').value).toBe('/app')
  expect(screen.getByLabelText<HTMLInputElement>('Название').value).toBe('')
  await tick(/^Подтверждаю команды/)
  expect(isDisabled(button('Создать задачу'))).toBe(false)
  await fill('Название', 'Другая')
  expect(isDisabled(button('Создать задачу'))).toBe(true)
})

test.each(['solo', 'swarm'])(
  'what was written for a task that could not begin (%s) stays for another',
  async (kind) => {
    const error = 'Просмотрите настройки копии'
    if (kind === 'solo') bridge.taskCreate.mockResolvedValueOnce(task('T', { status: 'failed', error }))
    else bridge.teamCreate.mockResolvedValueOnce(team('T', { state: 'paused', error }))
    await renderPage(<FollowedBoard />)
    await fillForm()
    await fill('Команда', kind)
    for (const said of [error, undefined]) {
      expect(screen.getByLabelText<HTMLInputElement>('Что нужно сделать').value).toBe('Файл')
      await submit()
      expect(alertText()).toBe(said)
    }
    const sent = [
      ...bridge.taskCreate.mock.calls.map(([{ id }]) => id),
      ...bridge.teamCreate.mock.calls.map(([input]) => input.task.id),
    ]
    expect(new Set(sent).size).toBe(2)
  },
)

test('the text of a task whose preparation has failed can be read for another one', async () => {
  const instruction = 'Длинная задача'
  tasks = [task('T', { status: 'failed', chatId: undefined, instruction })]
  // The board's own record has only the beginning of a long text.
  bridge.tasksList.mockResolvedValueOnce([{ ...tasks[0]!, instruction: 'Длинная' }])
  await renderPage(<FollowedBoard />)
  await unfold('История и проверки')
  await unfold('Текст задачи')
  expect(screen.getByText(instruction)).toBeTruthy()
})

test('an imported issue replaces what was begun only if the user agrees', async () => {
  const connection = { id: 'c', provider: 'sentry' as const, label: 'Сбои', baseUrl: '', resource: '' }
  const issue = { id: '7', title: 'Сбой', body: '', url: '', state: 'open', kind: 'issue' as const }
  fakeBridge({
    ...bridge,
    integrationsList: async () => [connection],
    integrationsOperations: async () => [],
    integrationsItems: async () => ({ items: [issue] }),
  })
  await renderPage(<FollowedBoard />)
  await fillForm()
  for (const [answer, title] of [
    ['Отмена', 'Привет'],
    ['Заменить', 'Сбой'],
  ] as const) {
    await press(/^GitHub/)
    await press('Загрузить')
    await press('В черновик новой задачи')
    await press(answer)
    expect(screen.getByLabelText<HTMLInputElement>('Название').value).toBe(title)
  }
})

test('private files of a profile need a consent of their own, except where nothing is written', async () => {
  bridge.taskWorkspace.mockResolvedValue(withConfig({ copyFiles: ['.env.local'] }))
  await renderPage(<FollowedBoard />)
  await fillForm()
  await press('Проверить настройки копии')
  await tick(/^Подтверждаю команды/)
  expect(isDisabled(button('Создать задачу'))).toBe(true)
  await tick(/^Разрешаю только перечисленные/)
  await tick(/^Подтверждаю команды/)
  expect(isDisabled(button('Создать задачу'))).toBe(false)
  await submit()
  expect(bridge.taskCreate.mock.lastCall![0].workspaceConsent).toEqual({ digest: 'd1', privateData: true })
  await press('Новая задача')
  await tick(/^Разрешаю только перечисленные/)
  await fill('Режим', 'plan')
  await tick(/^Подтверждаю команды/)
  expect(isDisabled(button('Создать задачу'))).toBe(false)
})

test('where a project has no profile the next commit asks for no new look at it', async () => {
  bridge.taskWorkspace.mockResolvedValue({ ...profile, present: false })
  await renderPage(<FollowedBoard />)
  await fillForm()
  await press('Проверить настройки копии')
  await tick(/^Подтверждаю команды/)
  await submit()
  expect(bridge.taskCreate.mock.lastCall![0].workspaceConsent).toBeUndefined()
})

test('a plan does not take over that the last task could do all unasked', async () => {
  await renderPage(<FollowedBoard />)
  await fillForm()
  await fill('Права агента', 'bypassPermissions')
  await submit()
  await fillForm()
  await fill('Режим', 'plan')
  await submit()
  const rights = bridge.taskCreate.mock.calls.map(([{ permissionMode }]) => permissionMode)
  expect(rights).toEqual(['bypassPermissions', 'acceptEdits'])
})

test('who has no Codex begins a task and its roles with what he has, unless he chooses another program', async () => {
  const forget = () => useEnginesStore.setState(useEnginesStore.getInitialState())
  forget()
  onTestFinished(forget)
  fakeBridge({ ...bridge, enginesDetect: async () => [{ id: 'codex', found: false } as DetectedEngine] })
  await renderPage(<FollowedBoard />)
  await fillForm()
  await submit()
  await fillForm()
  await fill('Команда', 'swarm')
  await fill('Движок ведущего / интегратора', 'codex')
  await submit()
  expect(bridge.taskCreate.mock.lastCall![0].engine).toBe('claude')
  const { task: lead, roles } = bridge.teamCreate.mock.lastCall![0]
  expect([lead, ...roles].map(({ engine }) => engine)).toEqual(['codex', 'claude', 'claude', 'claude'])
})

test('another engine does not get the model of the one before', async () => {
  await renderPage(<FollowedBoard />)
  await press('Новая задача')
  await fill('Модель', 'gpt-5.5')
  await fill('Движок', 'claude')
  expect(screen.getByLabelText<HTMLInputElement>('Модель').value).toBe('')
  await fill('Команда', 'swarm')
  const [model, engine] = ['Модель роли', 'Движок'].map(
    (label) => screen.getAllByLabelText<HTMLInputElement>(label)[0]!,
  )
  await act(async () => void fireEvent.change(model!, { target: { value: 'gpt-5.5' } }))
  await act(async () => void fireEvent.change(engine!, { target: { value: 'claude' } }))
  expect(model!.value).toBe('')
})

test('a team is made with its roles and selected', async () => {
  await renderPage(<FollowedBoard />)
  await press('Новая задача')
  await fill('Режим', 'plan')
  await fill('Команда', 'swarm')
  for (const name of ['Убрать роль', 'Роль']) expect(screen.queryByRole('button', { name })).toBeNull()
  await fill('Команда', 'fusion')
  await act(async () => screen.getAllByRole('button', { name: 'Убрать роль' })[0]!.click())
  expect(screen.queryByRole('button', { name: 'Убрать роль' })).toBeNull()
  await fill('Команда', 'orchestrator')
  await act(async () => screen.getAllByLabelText('Роль 1')[0]!.click())
  await press('Роль')
  const scopes = () => screen.getAllByLabelText<HTMLTextAreaElement>('Область ответственности')
  await act(async () => void fireEvent.change(scopes()[3]!, { target: { value: 'Тесты' } }))
  for (const kind of ['swarm', 'solo', 'orchestrator']) await fill('Команда', kind)
  expect(scopes().map(({ value }) => value)).toEqual(['', '', '', 'Тесты'])
  await act(async () => screen.getAllByRole('button', { name: 'Убрать роль' })[0]!.click())
  await submit()
  const { task: lead, mode, roles } = bridge.teamCreate.mock.lastCall![0]
  expect([lead.mode, mode]).toEqual(['agent', 'orchestrator'])
  expect(roles.map(({ title, dependsOn }) => [title, dependsOn])).toEqual([
    ['Роль 2', []],
    ['Роль 3', []],
    ['Роль 4', []],
  ])
})

test('another mode needs a review of the task as it now is', async () => {
  tasks = [task('T')]
  await renderPage(<FollowedBoard />)
  await press(MODE)
  screen.getByText(/- Какая база данных\? SQLite/)
  await fill('Следующий результат', 'Сделай по плану')
  await press('Отмена')
  await press(MODE)
  await press('Просмотреть новую политику')
  await tick('Подтверждаю новые права и команды')
  expect(isDisabled(button('Применить режим'))).toBe(false)
  tasks = [task('T', { events: happened('Создана', 'Ещё') })]
  await act(async () => pages.emit('onTasksChanged', tasks))
  expect(isDisabled(button('Применить режим'))).toBe(true)
  await press('Просмотреть новую политику')
  await tick('Подтверждаю новые права и команды')
  await submit()
  expect(bridge.taskChangeMode.mock.lastCall![0]).toMatchObject({
    id: 'T',
    instruction: 'Сделай по плану',
    expectedSequence: 2,
    autoMerge: false,
    confirmed: true,
  })
  expect(screen.queryByRole('button', { name: 'Применить режим' })).toBeNull()
})

test('a copy is removed after a second click, and its commit is named', async () => {
  tasks = [task('T')]
  const copy = { path: '/app-worktrees/check-1', commit: 'c', digest: 'x', removable: true, reason: 'Чистая' }
  bridge.taskOrphanCandidates
    .mockResolvedValueOnce([copy, { ...copy, digest: 'y', removable: false }])
    .mockResolvedValue([])
  bridge.taskCleanupCandidate.mockResolvedValue({ commit: 'c', retainedRef: 'refs/kept' })
  await renderPage(<FollowedBoard />)
  await unfold('Очистка копий')
  await press('Проверить копии')
  await press('Очистить…')
  expect(bridge.taskCleanupCandidate).not.toHaveBeenCalled()
  await press('Подтверждаю удаление этой копии')
  expect(bridge.taskCleanupCandidate).toHaveBeenCalledWith({
    root: '/app',
    path: copy.path,
    digest: 'x',
    confirmed: true,
  })
  expect(screen.getByRole('status').textContent).toBe('Копия удалена. Коммит c сохранён: refs/kept')
})

test('a command of unknown outcome is closed only after its own review', async () => {
  const receipt = (id: string): ExecutionSummary => ({
    id,
    scope: 's',
    kind: 'task.start',
    digest: `d-${id}`,
    state: 'unknown',
    createdAt: 1,
    updatedAt: 1,
  })
  bridge.executionOperations.mockResolvedValue([receipt('one'), receipt('two')])
  bridge.executionReconnect.mockResolvedValue({ failed: false, grants: [{ taskId: 'T', background: false }] })
  await renderPage(<FollowedBoard />)
  await unfold(/^Фоновый исполнитель/)
  screen.getByText(/задача выходит/)
  await unfold(/one$/)
  await unfold(/two$/)
  const boxes = screen.getAllByLabelText<HTMLInputElement>(/^Я проверил исход/)
  for (const box of boxes) await act(async () => box.click())
  expect(boxes.map(({ checked }) => checked)).toEqual([false, true])
  const [first, second] = screen.getAllByRole<HTMLButtonElement>('button', { name: 'Закрыть неопределённость вручную' })
  expect(isDisabled(first!)).toBe(true)
  await act(async () => second!.click())
  expect(bridge.executionReview).toHaveBeenCalledWith('two', 'd-two', true)
})

test('an executor that can not be asked is not told as one without commands', async () => {
  bridge.executionReconnect.mockRejectedValueOnce(new Error('Исполнитель недоступен'))
  await renderPage(<FollowedBoard />)
  await unfold(/^Фоновый исполнитель/)
  expect([alertText(), screen.queryByText('Команд пока нет.')]).toEqual(['Исполнитель недоступен', null])
})

test('a task that was begun outlives the application, also when the board is there first', async () => {
  const profile = new Map<string, string>()
  fakeBridge({
    ...bridge,
    commonRead: async () => [...profile.values()],
    commonKeep: async (_: string, key: string, value: string | null) => void profile.set(key, value ?? ''),
  })
  const end = tasksPart.watchers!.newTask!()
  await renderPage(<FollowedBoard />)
  await press('Новая задача')
  await fill('Название', 'Корзина')
  await renderPage(null)
  end()
  for (const key of lastDraft.keys()) lastDraft.set(key)
  sessionStorage.clear()
  await renderPage(<FollowedBoard />)
  expect(screen.queryByLabelText('Название')).toBeNull()
  onTestFinished(tasksPart.watchers!.newTask!())
  await screen.findByDisplayValue('Корзина')
})
