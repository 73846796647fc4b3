import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakePage, listed } from '#bridge/testing'
import { systemClock } from '#main/base/timing'
import type { EngineOutcome } from '#main/programs/one-shot'
import type { AgentRunEvent } from '#shared/assistant'
import { defaults } from '#shared/programs/settings'
import type { AgentRunRequest, AgentRunResult } from './agent-run.ts'
import { BASE_GRAMMAR } from './commands/grammar.ts'
import { OwnAgent, type OwnAgentDeps } from './own-agent.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const panes = ['a', 'b', 'c'].map((id) => ({ id, title: id, agent: 'claude' as const }))
const list = () => listed([{ id: 'w', name: 'shop', root: '/p', panes }], 'w')
const NOT_FOUND = { error: 'план не найден или устарел', code: 'invalid' }
const STOPPED = { error: 'остановлено', code: 'internal' }
const CLOSED = 'Your organization has disabled Claude subscription access for Claude Code'

type Fakes = Partial<Omit<OwnAgentDeps, 'settings'>> & { settings?: object }

function start({ settings, ...fakes }: Fakes = {}) {
  const events: AgentRunEvent[] = []
  const inPage = fakePage({
    list,
    createWorkspace: ({ panes: wanted = [] }) => ({
      workspaceId: 'new',
      paneIds: wanted.map((_, i) => `new-${i + 1}`),
    }),
    createPane: () => ({ paneId: 'fresh' }),
    createPaneBackground: () => ({ paneId: 'fresh' }),
  })
  const submit = vi.fn<OwnAgentDeps['submit']>(async () => ({ ok: true }))
  const abort = vi.fn()
  const deps: OwnAgentDeps = {
    settings: () => ({ ...defaults, yeltWorkspacesRoot: '/new', yeltAllowDestructive: true, ...settings }),
    inPage,
    submit,
    createFolder: async (name) => `/new/${name}`,
    subAgents: { register: vi.fn() },
    describeAgents: async () => 'Тесты — работает',
    asksHuman: () => false,
    programIn: async () => '',
    emit: (event) => events.push(event),
    clock: systemClock,
    grammar: () => BASE_GRAMMAR,
    folderExists: async () => true,
    envFor: async (engine) => ({ ROUTE: engine }),
    choices: () => '',
    cwd: '/data',
    runEngine: async () => ({ ok: false, code: 'timeout' }),
    abortPlanner: vi.fn(),
    openSession: async () => ({ url: 'http://tools', release: vi.fn() }),
    runs: { run: async () => ({ ok: true, summary: '', toolCalls: 0 }), abort, busy: () => false },
    ...fakes,
  }
  const agent = new OwnAgent(deps)
  const asked = (name: string) => inPage.mock.calls.filter(([command]) => command === name).map(([, given]) => given)
  const told = () => events.map(({ phase, step, text }) => `${phase} ${step}: ${text}`)
  return { agent, events, told, asked, submit, inPage, abort }
}

const say = (text: string) => ({ text })

test('a command becomes a pane at work, and the user stays where they are', async () => {
  const { agent, events, told, asked, submit } = start()
  const answer = await agent.submit(say('открой новый терминал клод и проверь тесты'))
  expect(answer).toMatchObject({ plan: { source: 'router', confidence: 0.92 } })
  await vi.runAllTimersAsync()
  expect(asked('createPaneBackground')).toEqual([{ workspaceId: 'w', agent: 'claude', title: 'Тесты' }])
  expect(submit.mock.calls.map((call) => call.slice(0, 2))).toEqual([['fresh', 'проверь тесты']])
  const summary = 'Новый claude-терминал в «shop»: проверь тесты'
  expect(told()).toEqual([
    `start 0: ${summary}`,
    'step 1: терминал создан (claude)',
    'step 2: жду готовности агента и отправляю задачу',
    `done 2: ${summary}`,
  ])
  expect(events[2]).toMatchObject({ total: 2, paneId: 'fresh', prompt: 'проверь тесты' })
  expect(agent.status().recent).toMatchObject([{ ok: true, panes: ['fresh'] }])
})

test('projects are counted as the user sees them, without those in the archive above', async () => {
  const { workspaces, activeWorkspaceId } = list()
  const [old] = listed([{ id: 'old', name: 'old', archived: true, panes: [{ id: 'x', agent: 'claude' }] }]).workspaces
  const inPage = fakePage({ list: () => ({ activeWorkspaceId, workspaces: [old!, ...workspaces] }) })
  const { agent } = start({ inPage })
  await agent.submit(say('переключись на проект 1'))
  await vi.runAllTimersAsync()
  expect(inPage).toHaveBeenCalledWith('setActiveWorkspace', { workspaceId: 'w' })
})

test.each<[mode: string, enabled: boolean, source: string]>([
  ['auto', true, 'router'],
  ['plan', true, 'router'],
  ['agent', true, 'brain'],
  ['agent', false, 'router'],
])(
  'in the mode "%s", with models %s, a simple command is the work of the %s',
  async (yeltMode, yeltEnabled, source) => {
    const { agent } = start({ settings: { yeltMode, yeltEnabled } })
    expect(await agent.submit(say('новый клод'))).toMatchObject({ plan: { source } })
  },
)

test('nobody closes a pane while the settings forbid it', async () => {
  const forbidden = { error: 'шаг 1: закрывать панели YeltoAgent запрещено (настройки → YeltoAgent)', code: 'invalid' }
  const settings = { yeltAllowDestructive: false }
  expect(await start({ settings }).agent.submit(say('закрой терминал 2'))).toEqual(forbidden)
  const { agent } = start({ settings: { ...settings, yeltMode: 'plan' }, runEngine: async () => closingPlan() })
  expect(await agent.submit(say('наведи порядок'))).toEqual(forbidden)
})

test('who asks who works hears it, and a name that he gives stays', async () => {
  const { agent, events, asked } = start()
  await agent.submit(say('кто работает?'))
  await agent.submit(say('переименуй терминал 2 в Сборка'))
  await vi.runAllTimersAsync()
  expect(events).toContainEqual(expect.objectContaining({ phase: 'done', text: 'Тесты — работает' }))
  expect(asked('renamePane')).toEqual([{ paneId: 'b', title: 'Сборка', byUser: true }])
})

test.each([
  [true, 'done', 'Показать терминал «b»'],
  [false, 'error', 'шаг 1/1: вы печатаете — экран не переключаю'],
])('a pane that the user wants to see: shown %s', async (shown, phase, text) => {
  const inPage = fakePage({ list, focusPane: () => ({ shown, workspaceId: 'w' }) })
  const { agent, events } = start({ inPage })
  await agent.submit(say('покажи терминал 2'))
  await vi.runAllTimersAsync()
  expect(inPage).toHaveBeenCalledWith('focusPane', { paneId: 'b' })
  expect(events.at(-1)).toMatchObject({ phase, text })
})

test('beside a task under way only what asks or shows something is carried out', async () => {
  const inPage = fakePage({ list, focusPane: () => ({ shown: true, workspaceId: 'w' }) })
  const { agent, events, abort } = start({ inPage })
  const beside = (command: string) => agent.beside(command, 'w')
  expect(await beside('кто работает?')).toBe('Тесты — работает')
  expect(await beside('покажи терминал 2')).toBe('Готово')
  const calls = inPage.mock.calls.length
  for (const other of ['новый клод', 'закрой все', 'почини вход']) expect(await beside(other)).toBeNull()
  expect(inPage.mock.calls.slice(calls).every(([command]) => command === 'list')).toBe(true)
  expect(events).toEqual([])
  expect(abort).not.toHaveBeenCalled()
})

test('panes are closed once, and only after the user has agreed', async () => {
  const { agent, asked } = start()
  const closeAll = async () => {
    const answer = await agent.submit(say('закрой все'))
    return 'plan' in answer ? answer.plan.planId : ''
  }
  const planId = await closeAll()
  await vi.runAllTimersAsync()
  expect(asked('closePane')).toEqual([])
  expect(agent.status().pending).toMatchObject([{ planId, actions: 3 }])

  const twice = await Promise.all([agent.confirm(planId), agent.confirm(planId)])
  expect(twice).toEqual([expect.objectContaining({ plan: expect.anything() }), NOT_FOUND])
  await vi.runAllTimersAsync()
  expect(asked('closePane')).toEqual(panes.map(({ id }) => ({ paneId: id })))

  const late = await closeAll()
  await vi.advanceTimersByTimeAsync(120_000)
  expect(await agent.confirm(late)).toEqual(NOT_FOUND)
  expect(agent.cancel(late)).toEqual({ ok: false })
})

test('a pane that is closed with work in its copy says so', async () => {
  const { agent, inPage, told } = start()
  const answer = await agent.submit(say('закрой терминал 1'))
  inPage.mockResolvedValueOnce(list()).mockResolvedValueOnce({ ok: true, left: 'Не выпущено: 3 файла' })
  await agent.confirm('plan' in answer ? answer.plan.planId : '')
  await vi.runAllTimersAsync()
  expect(told()).toContain('step 1: терминал закрыт. Не выпущено: 3 файла')
})

test('a plan is checked again when the user agrees', async () => {
  const { agent, inPage } = start()
  const answer = await agent.submit(say('закрой все'))
  inPage.mockResolvedValueOnce({ ...list(), workspaces: [] })
  const confirmed = await agent.confirm('plan' in answer ? answer.plan.planId : '')
  expect(confirmed).toEqual({ error: 'шаг 1: панель не найдена: a', code: 'invalid' })
})

test('six commands a minute', async () => {
  const { agent } = start()
  expect(await agent.submit(say('  '))).toEqual({ error: 'пустая команда', code: 'invalid' })
  for (let command = 0; command < 6; command++) await agent.submit(say('статус'))
  expect(await agent.submit(say('статус'))).toEqual({ error: 'не больше 6 команд в минуту', code: 'rate-limit' })
  expect(agent.status().rateLeft).toBe(0)
  // A clock that is set back does not make the minute longer.
  const now = Date.now()
  vi.setSystemTime(now - 3_600_000)
  expect(agent.status().rateLeft).toBe(6)
  vi.setSystemTime(now)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(agent.status().rateLeft).toBe(6)
})

/** Holds one call until the test lets it go on. */
function held<T>(value: T) {
  let release = () => {}
  const promise = new Promise<T>((resolve) => {
    release = () => resolve(value)
  })
  return { promise, release }
}

test.each<[waitsFor: string, fakes: (call: () => Promise<unknown>) => Fakes]>([
  ['the network route', (call) => ({ envFor: () => call().then(() => ({})) })],
  ['the tools', (call) => ({ openSession: () => call().then(() => ({ url: '', release: vi.fn() })) })],
  ['the planner', (call) => ({ settings: { yeltMode: 'plan' }, runEngine: () => call().then(closingPlan) })],
])('a stop ends a command that waits for %s', async (_name, fakes) => {
  const { promise, release } = held(undefined)
  const run = vi.fn()
  const { agent, events } = start({ runs: { run, abort: vi.fn(), busy: () => false }, ...fakes(() => promise) })
  const answer = agent.submit(say('сравни два подхода'))
  await vi.advanceTimersByTimeAsync(0)
  agent.cancel()
  release()
  expect(await answer).toEqual(STOPPED)
  await vi.runAllTimersAsync()
  expect([run.mock.calls, events, agent.status().pending]).toEqual([[], [], []])
})

test('a stop ends a command and an agreed plan that wait for the window', async () => {
  const { agent, inPage, asked } = start()
  const answer = await agent.submit(say('закрой все'))
  const { promise, release } = held(list())
  inPage.mockReturnValueOnce(promise).mockReturnValueOnce(promise)
  const confirmed = agent.confirm('plan' in answer ? answer.plan.planId : '')
  const submitted = agent.submit(say('новый клод'))
  agent.cancel()
  release()
  expect(await Promise.all([confirmed, submitted])).toEqual([STOPPED, STOPPED])
  await vi.runAllTimersAsync()
  expect([...asked('closePane'), ...asked('createPaneBackground')]).toEqual([])
})

test('a stop ends a plan before its next step', async () => {
  const { promise, release } = held({ ok: true as const })
  const { agent, told, asked } = start({ ...planner(comparison), submit: () => promise })
  await agent.submit(say('сравни claude и codex'))
  await vi.advanceTimersByTimeAsync(0)
  const before = told()
  expect(before).toHaveLength(3)
  agent.cancel()
  release()
  await vi.runAllTimersAsync()
  expect(told()).toEqual(before)
  expect(asked('createWorkspace')).toHaveLength(1)
  expect(agent.status().recent).toEqual([])
})

const answered = (plan: object): EngineOutcome => ({ ok: true, text: JSON.stringify(plan) })
const closingPlan = () => answered({ actions: [{ kind: 'closePane', pane: 'a' }] })
const planner = (plan: object): Fakes => ({ settings: { yeltMode: 'plan' }, runEngine: async () => answered(plan) })
const task = 'Сделай:\n```js\n1\n```'
const comparison = {
  summary: 'Сравню',
  actions: [
    { kind: 'createWorkspace', name: 'Бот', panes: [{ agent: 'claude' }, { agent: 'codex' }] },
    { kind: 'sendPrompt', pane: '$1', text: task },
    { kind: 'sendPrompt', pane: '$2', text: task },
  ],
}

test("a planner's plan opens a workspace in a new folder and gives both agents the same task", async () => {
  const { agent, asked, submit, told } = start(planner(comparison))
  await agent.submit(say('сравни claude и codex'))
  await vi.runAllTimersAsync()
  expect(asked('createWorkspace')).toMatchObject([{ name: 'Бот', root: '/new/Бот' }])
  expect(submit.mock.calls.map((call) => call.slice(0, 2))).toEqual([
    ['new-1', task],
    ['new-2', task],
  ])
  expect(asked('ensurePane')).toEqual([])
  expect(told().at(-1)).toBe('done 3: Сравню')
})

test.each([
  ['/p/sub', 'сравни', false],
  ['/new/../etc', 'сравни', true],
  ['/etc', 'сравни', true],
  ['/etc', 'сравни в /etc', false],
  ['/etc', 'сравни в /etc/nginx', true],
  ['/', 'сравни claude/codex', true],
])('a model\'s workspace in %s after "%s" needs the user: %s', async (root, phrase, needsConfirm) => {
  const { agent, asked } = start(planner({ ...comparison, actions: [{ ...comparison.actions[0], root }] }))
  const summary = needsConfirm ? `В папке ${root}: Сравню` : 'Сравню'
  expect(await agent.submit(say(phrase))).toMatchObject({ plan: { needsConfirm, summary } })
  await vi.runAllTimersAsync()
  expect(asked('createWorkspace')).toHaveLength(needsConfirm ? 0 : 1)
})

test('a model cannot close a pane without the user', async () => {
  const { agent, asked } = start({ settings: { yeltMode: 'plan' }, runEngine: async () => closingPlan() })
  expect(await agent.submit(say('наведи порядок'))).toMatchObject({ plan: { needsConfirm: true } })
  await vi.runAllTimersAsync()
  expect(asked('closePane')).toEqual([])
})

test('a new program that asks first gets its task after the answer', async () => {
  let answer = () => {}
  const submit: OwnAgentDeps['submit'] = async (_paneId, _text, { wait, onWait } = {}) => {
    expect(wait).toBe(Number.POSITIVE_INFINITY)
    onWait?.('открыт список')
    await new Promise<void>((resolve) => {
      answer = resolve
    })
    return { ok: true }
  }
  const { agent, told } = start({ submit })
  await agent.submit(say('новый клод проверь тесты'))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(told().at(-1)).toBe('step 2: терминал спрашивает вас — ответьте ему, и я отправлю задачу')
  answer()
  await vi.runAllTimersAsync()
  expect(told().at(-1)).toMatch(/^done/)
})

test('who gives a command to a terminal with a running server hears that the server gets it', async () => {
  const { agent, told } = start({ programIn: async (paneId) => (paneId === 'a' ? 'node' : '') })
  await agent.submit(say('терминал 1: проверь тесты'))
  await agent.submit(say('терминал 2: проверь тесты'))
  await vi.runAllTimersAsync()
  expect(told().filter((line) => line.startsWith('step'))).toEqual([
    'step 1: в терминале работает node: текст получит эта программа',
    'step 1: жду готовности агента и отправляю задачу',
  ])
})

const refused = (reason: string) => async () => ({ ok: false as const, reason })

test.each<[name: string, command: string, fakes: Fakes, error: string]>([
  [
    'nobody answers the new program',
    'новый клод проверь тесты',
    { submit: refused('открыт список'), asksHuman: () => true },
    'шаг 2/2: терминал ждёт вашего ответа (вопрос или разрешение) — задачу не отправил: Enter ответил бы на диалог',
  ],
  [
    'the program asks something',
    'терминал 1: проверь тесты',
    { asksHuman: () => true },
    'шаг 1/1: терминал ждёт вашего ответа (вопрос или разрешение) — задачу не отправил: Enter ответил бы на диалог',
  ],
  [
    "the human's own text stands in the pane",
    'терминал 1: проверь тесты',
    { submit: refused('там черновик') },
    'шаг 1/1: там черновик',
  ],
])('a task is reported as not sent when %s', async (_name, command, fakes, error) => {
  const { agent, events } = start(fakes)
  await agent.submit(say(command))
  await vi.runAllTimersAsync()
  expect(events.at(-1)).toMatchObject({ phase: 'error', text: error })
  expect(agent.status().recent).toMatchObject([{ ok: false }])
})

test.each<[name: string, fakes: Fakes, answer: object]>([
  ['the agent is off', { settings: { yeltEnabled: false } }, { error: 'не понял команду', code: 'unparsed' }],
  [
    'the guard closes the way',
    { envFor: async () => null },
    { error: 'Claude Code не запустить: защита требует прокси, а туннель не поднят', code: 'unparsed' },
  ],
  [
    'the tools do not start',
    { openSession: async () => undefined },
    { error: 'не удалось поднять мост приложения для агента', code: 'internal' },
  ],
  [
    'the program is missing',
    { settings: { yeltMode: 'plan' }, runEngine: async () => ({ ok: false, code: 'no-cli' }) },
    {
      error: 'Claude Code не найден в системе — выберите другой движок YeltoAgent в настройках или установите CLI',
      code: 'no-cli',
    },
  ],
  [
    'the planner has no plan',
    planner({ confidence: 0, summary: 'не понял команду', actions: [] }),
    { error: 'не понял команду', code: 'unparsed' },
  ],
])('a command beyond the grammar fails when %s', async (_name, fakes, answer) => {
  expect(await start(fakes).agent.submit(say('сравни два подхода'))).toEqual(answer)
})

test('a command that a plan can not take in is refused, and not cut short', async () => {
  const runEngine = vi.fn<OwnAgentDeps['runEngine']>()
  const { agent } = start({ settings: { yeltMode: 'plan' }, runEngine })
  const answer = await agent.submit(say(`сравни ${'а'.repeat(4000)}`))
  expect(answer).toMatchObject({ code: 'invalid', error: expect.stringContaining('4000 знаков') })
  expect(runEngine).not.toHaveBeenCalled()
})

test('a planner that is closed to the organisation gives way to Codex', async () => {
  const runEngine = vi.fn<OwnAgentDeps['runEngine']>(async ({ engine }) =>
    engine === 'claude' ? { ok: false, code: 'failed', detail: CLOSED } : answered(comparison),
  )
  const { agent } = start({ settings: { yeltMode: 'plan' }, runEngine })
  expect(await agent.submit(say('сравни'))).toHaveProperty('plan')
  expect(runEngine.mock.calls.map(([{ engine, model, env }]) => [engine, model, env])).toEqual([
    ['claude', 'claude-sonnet-5-5', { ROUTE: 'claude' }],
    ['codex', '', { ROUTE: 'codex' }],
  ])
})

test('a model that is forbidden works no longer on its task, and the user hears why', async () => {
  const run = () => new Promise<AgentRunResult>(() => {})
  const { agent, told } = start({ runs: { run, abort: vi.fn(), busy: () => false } })
  await agent.submit(say('сравни два подхода'))
  agent.switchOff()
  expect(told().at(-1)).toBe('error 0: Задача остановлена: движок YeltoAgent выключен в настройках.')
  expect(agent.currentAgentPlanId()).toBeUndefined()
})

test('an agent run tells its steps and gives its access back', async () => {
  const release = vi.fn()
  const run = vi.fn(async ({ engine, onEvent }: AgentRunRequest): Promise<AgentRunResult> => {
    if (engine === 'claude') return { ok: false, summary: '', toolCalls: 0, error: CLOSED }
    onEvent({ kind: 'tool', text: 'отдаю задачу панели', tool: 'task_assign', paneId: 'a', prompt: 'x' })
    onEvent({ kind: 'text', text: 'Отдал' })
    return { ok: true, summary: 'Сделано', toolCalls: 1 }
  })
  const { agent, events, told } = start({
    runs: { run, abort: vi.fn(), busy: () => false },
    openSession: async () => ({ url: 'http://tools', release }),
  })
  const answer = await agent.submit(say('сравни два подхода'))
  expect(answer).toMatchObject({ plan: { mode: 'agent', actions: [], summary: 'сравни два подхода' } })
  await vi.runAllTimersAsync()
  expect(run.mock.calls[0]?.[0]).toMatchObject({
    task: 'Контекст запроса: воркспейс {"id":"w","name":"shop","root":"/p"}.\nсравни два подхода',
    model: 'claude-sonnet-5-5',
    effort: 'medium',
    maxTurns: 60,
    mcpUrl: 'http://tools',
  })
  expect(told()).toEqual([
    'start 0: Взялся за задачу…',
    'step 1: Доступ к Claude Code отключён организацией. Передаю задачу Codex.',
    'step 2: отдаю задачу панели',
    'step 3: Отдал',
    'done 3: Сделано',
  ])
  expect(events[2]).toMatchObject({ tool: 'task_assign', paneId: 'a', total: 0 })
  expect(release).toHaveBeenCalledOnce()
  expect(agent.status().recent).toMatchObject([{ ok: true, panes: [], report: ['Сделано'] }])
})

const HOUR_MS = 3_600_000
const stoppedAtLimit = (more: Partial<AgentRunResult> = {}): AgentRunResult => {
  const error = 'Лимит исчерпан до вечера.'
  return { ok: false, summary: '', toolCalls: 1, error, failure: 'limit', resetsAt: Date.now() + 5 * HOUR_MS, ...more }
}

test('a job that meets the usage limit of its program goes on after that, and what is given out stays so', async () => {
  const results = [
    () => stoppedAtLimit(),
    () => stoppedAtLimit({ toolCalls: 0 }),
    () => stoppedAtLimit(),
    () => ({ ok: true, summary: 'Сделано', toolCalls: 1 }),
  ]
  const run = vi.fn(async ({ onEvent }: AgentRunRequest) => {
    onEvent({ kind: 'tool', text: 'отдаю задачу панели', tool: 'task_assign', paneId: 'a', prompt: 'Сделай форму' })
    return results.shift()!()
  })
  const settings = { yeltEngine: 'claude' }
  let route: Record<string, string> | null = { ROUTE: 'first' }
  let choices = 'first'
  const release = vi.fn()
  const { agent, told } = start({
    settings,
    runs: { run, abort: vi.fn(), busy: () => false },
    openSession: async () => ({ url: '', release }),
    envFor: async () => route,
    choices: () => choices,
  })
  const notices = () => told().filter((line) => line.includes('Лимит')).length
  const answer = await agent.submit(say('сделайте форму, потом опубликуйте'))
  await vi.advanceTimersByTimeAsync(4 * HOUR_MS)
  expect([run.mock.calls.length, notices()]).toEqual([1, 1])
  expect(told().at(-1)).toMatch(/Лимит исчерпан до вечера\. Продолжу сам, /)
  expect(agent.stateOf('plan' in answer ? answer.plan.planId : '')).toBe('works')

  await vi.advanceTimersByTimeAsync(2 * HOUR_MS)
  expect(run).toHaveBeenCalledTimes(2)
  expect(run.mock.calls[1]![0].task).toMatch(
    /отдаю задачу панели a: Сделай форму\n[\s\S]*\nсделайте форму, потом опубликуйте$/,
  )
  await vi.advanceTimersByTimeAsync(5 * HOUR_MS)
  expect([run.mock.calls.length, notices()]).toEqual([3, 2])

  // The user chooses another program, and then his VPN comes back.
  settings.yeltEngine = 'codex'
  choices = 'second'
  route = null
  await vi.advanceTimersByTimeAsync(20_000)
  expect([run.mock.calls.length, release.mock.calls.length]).toEqual([3, 0])
  route = { ROUTE: 'second' }
  await vi.runAllTimersAsync()
  expect(run.mock.calls[3]![0]).toMatchObject({ engine: 'codex', env: route })
  expect(told().at(-1)).toMatch(/^done .*Сделано$/)
  expect(release).toHaveBeenCalledOnce()
})

test.each<[name: string, result: Partial<AgentRunResult>]>([
  ['at the limit before it has begun', { toolCalls: 0 }],
  ['without its sign-in', { failure: 'login' }],
])('a job whose program stops %s ends with the reason', async (_name, more) => {
  const run = vi.fn(async () => stoppedAtLimit(more))
  const { agent, told } = start({ runs: { run, abort: vi.fn(), busy: () => false } })
  await agent.submit(say('сравни два подхода'))
  await vi.runAllTimersAsync()
  expect(run).toHaveBeenCalledOnce()
  expect(told()).toEqual(['start 0: Взялся за задачу…', 'error 0: Лимит исчерпан до вечера.'])
})

test.each([
  ['waits for the end of a limit', 1],
  ['is about to go on after a limit', 6],
])('a job that %s can be stopped', async (_name, hours) => {
  const run = vi.fn(async () => stoppedAtLimit())
  const { promise, release } = held({})
  const envFor = vi.fn(() => promise).mockResolvedValueOnce({})
  const { agent, told } = start({ runs: { run, abort: vi.fn(), busy: () => false }, envFor })
  await agent.submit(say('сравни два подхода'))
  await vi.advanceTimersByTimeAsync(hours * HOUR_MS)
  const before = told()
  expect(before.at(-1)).toMatch(/Продолжу сам/)
  agent.cancel()
  release()
  await vi.runAllTimersAsync()
  expect(run).toHaveBeenCalledOnce()
  expect(told()).toEqual(before)
})

test('an answer to what the agent has asked is understood, with a plan or without', async () => {
  const before = 'Человек: проверь вход\nТы: В каком проекте?'
  const run = vi.fn(async (_: AgentRunRequest): Promise<AgentRunResult> => ({ ok: true, summary: '', toolCalls: 0 }))
  const runEngine = vi.fn<OwnAgentDeps['runEngine']>(async () => answered(comparison))
  const runs = { run, abort: vi.fn(), busy: () => false }
  await start({ runs }).agent.submit({ text: 'в api', before })
  const command = { text: 'в api', before, contextWorkspaceId: 'of-this-window' }
  await start({ runEngine, settings: { yeltMode: 'plan' } }).agent.submit(command)
  expect(run.mock.calls[0]?.[0].task).toMatch(/В каком проекте\?[\s\S]*\nв api$/)
  expect(runEngine.mock.calls[0]?.[0].user).toMatch(/"of-this-window"[\s\S]*В каком проекте\?[\s\S]*\nв api\n/)
})

test('a stopped agent run ends silently', async () => {
  const { promise, release: end } = held<AgentRunResult>({ ok: false, summary: '', toolCalls: 0, error: 'остановлено' })
  const release = vi.fn()
  const abort = vi.fn()
  const { agent, told } = start({
    runs: { run: () => promise, abort, busy: () => true },
    openSession: async () => ({ url: '', release }),
  })
  await agent.submit(say('сравни два подхода'))
  agent.cancel()
  end()
  await vi.runAllTimersAsync()
  expect(told()).toEqual(['start 0: Взялся за задачу…'])
  expect(abort).toHaveBeenCalled()
  expect(release).toHaveBeenCalledOnce()
  expect(agent.status().recent).toEqual([])
})

test('a task ends with an error for whoever gave it when the agent gets another, and a stop ends only what it names', async () => {
  const run = vi.fn((_: AgentRunRequest) => new Promise<AgentRunResult>(() => {}))
  const { agent, events } = start({ runs: { run, abort: vi.fn(), busy: () => true } })
  const [main, popout] = [{}, {}]
  const planOf = async (text: string, by: object) => {
    const answer = await agent.submit(say(text), by)
    return 'plan' in answer ? answer.plan.planId : ''
  }
  const first = await planOf('сравни два подхода', main)
  const second = await planOf('сравни три подхода', popout)
  const ends = () => events.filter(({ phase }) => phase === 'error').map(({ planId }) => planId)
  expect(ends()).toEqual([first])

  agent.cancel(first, main)
  agent.cancel(undefined, main)
  expect(agent.stateOf(second)).toBe('works')
  const waiting = await planOf('закрой все', main)
  agent.cancel(undefined, popout)
  expect([agent.stateOf(second), agent.stateOf(waiting), ends()]).toEqual([undefined, 'waits', [first]])
})
