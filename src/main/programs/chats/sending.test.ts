import { mkdirSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { trustFolder } from '#main/base/trust'
import { platform } from '#shared/platform'
import { reduceChatEvents } from '#shared/programs/chats'
import type { AgentContext } from './teammate.ts'
import { createDataFolder, createTestManager, FakeEngine, gate } from './testing.ts'

const MINUTE = 60_000
const BUSY = { ok: false, error: 'агент ещё отвечает — дождитесь конца хода или нажмите «Стоп»' }

let data: string
beforeEach(() => {
  data = createDataFolder()
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

const readJson = (path = '') => JSON.parse(readFileSync(path, 'utf8'))

test('a turn that is refused changes nothing', async () => {
  const { manager, thread, say, engines } = createTestManager()
  const chatId = await thread()
  expect(await manager.send({ chatId: 'other', text: 'а' })).toEqual({ ok: false, error: 'чат не найден' })
  expect(await manager.send({ chatId, text: ' \n', attachments: [''] })).toEqual({ ok: false, error: 'пустой ход' })
  const [, second] = await Promise.all([say(chatId), manager.send({ chatId, text: 'тоже' })])
  expect([second, await manager.send({ chatId, text: 'а', model: 'opus' })]).toEqual([BUSY, BUSY])
  expect(manager.get(chatId)?.model).toBeUndefined()
  expect(engines).toMatchObject([{ turns: [{ text: 'привет' }] }])
})

test('a running program gets no turn once its project was renamed', async () => {
  const { thread, say, manager, engines } = createTestManager()
  const project = join(createDataFolder(), 'project')
  mkdirSync(project)
  const chatId = await thread({ cwd: project })
  ;(await say(chatId)).end()
  renameSync(project, `${project}-2`)
  expect(await manager.send({ chatId, text: 'дальше' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('Рабочая папка не найдена'),
  })
  renameSync(`${project}-2`, project)
  ;(await say(chatId, 'снова')).end()
  expect(engines.flatMap(({ turns }) => turns.map(({ text }) => text))).toEqual(['привет', 'снова'])
})

test('a turn that was taken is in the journal already: a crash at once does not cost it', async () => {
  const { thread, say, engines } = createTestManager()
  const chatId = await thread()
  for (const text of ['first', 'second', '/clear']) {
    await say(chatId, text)
    expect(readFileSync(join(data, 'threads', chatId, 'events.jsonl'), 'utf8')).toContain(`"text":"${text}"`)
    if (engines[0]?.busy) engines[0].end()
  }
})

test('attachments follow the text, and those that fail are told of', async () => {
  const { manager, thread, engines, events } = createTestManager()
  const chatId = await thread()
  writeFileSync(join(data, 'a.md'), 'текст')
  const attachments = [join(data, 'a.md'), join(data, 'нет.md')]
  await manager.send({ chatId, text: '', attachments, messageId: 'm' }, 'routine')
  expect(events.find(({ type }) => type === 'turn.start')).toMatchObject({ messageId: 'm' })
  expect(engines[0]?.turns[0]?.blocks).toMatchObject([
    { text: 'Смотри вложения.' },
    { text: expect.stringContaining('текст') },
  ])
  expect(reduceChatEvents(chatId, events).turns).toMatchObject([
    {
      user: { source: 'routine', attachments: [{ name: 'a.md' }] },
      items: [{ kind: 'error', message: 'вложение: нет.md: такого файла или папки нет' }],
    },
  ])
})

test('a program has the settings of a project only when the user trusts that, and another starts once he does', async () => {
  const { manager, thread, say, engines, events } = createTestManager()
  const project = join(createDataFolder(), 'project')
  vi.stubEnv('YELTO_DATA_DIR', data)
  mkdirSync(project)
  writeFileSync(join(project, 'CLAUDE.md'), '')
  // Wherever the user has Claude Code keep them, his own servers for the project stay.
  vi.stubEnv('CLAUDE_CONFIG_DIR', data)
  const own = { projects: { [project]: { mcpServers: { own: { command: 'own' } } } } }
  writeFileSync(join(data, '.claude.json'), JSON.stringify(own))
  const chatId = await thread({ cwd: project })
  for (const _ of ['first', 'second']) (await say(chatId)).end()
  manager.outdatePrograms()
  ;(await say(chatId)).end()
  const notes = events.filter((event) => event.type === 'status' && event.detail?.includes('без настроек проекта'))
  expect([engines.map(({ config }) => config.trusted), notes.length]).toEqual([[false, false], 3])
  expect(readJson(engines[0]?.config.mcpConfigFile).mcpServers).toHaveProperty('own')

  await trustFolder(project)
  for (const _ of ['first', 'second']) (await say(chatId)).end()
  expect(engines.map(({ config }) => config.trusted)).toEqual([false, false, true])
})

test('a chat of Codex gets another program once another account is signed in', async () => {
  vi.stubEnv('CODEX_HOME', data)
  const signIn = (account_id: string) =>
    writeFileSync(join(data, 'auth.json'), JSON.stringify({ tokens: { account_id } }))
  const { thread, say, engines } = createTestManager()
  const chatId = await thread({ engine: 'codex' })
  const started: number[] = []
  for (const account of ['first', 'first', 'second', 'second']) {
    signIn(account)
    ;(await say(chatId)).end()
    started.push(engines.length)
  }
  expect(started).toEqual([1, 1, 2, 2])
})

test('no program starts against the word of the network guard, and each starts as it says', async () => {
  vi.stubEnv('CLAUDECODE', '1')
  const { manager, deps, settings, thread, say, engines, events } = createTestManager()
  Object.assign(settings, { claudeEffort: 'low', chatBare: true, chatMaxConcurrent: 1 })
  const chatId = await thread({ model: 'own' })
  const failure = { kind: 'region' } as const
  deps.netPlan.mockResolvedValueOnce({ env: {}, block: 'Прокси недоступен', failure })
  expect(await manager.send({ chatId, text: 'а' })).toEqual({ ok: false, error: 'Прокси недоступен', failure })
  expect([engines, manager.get(chatId)?.status]).toEqual([[], 'idle'])

  const env = { HTTPS_PROXY: 'http://user:secret@proxy' }
  deps.netPlan.mockResolvedValueOnce({ env, settingsEnv: env, note: 'Через прокси', model: 'planned' })
  const { config } = await say(await thread({ model: 'own' }))
  expect(config).toMatchObject({ model: 'planned', effort: 'low', bare: true, mcpConfigFile: undefined })
  expect(config.env).toMatchObject({ ...env, CLAUDE_CODE_FORCE_SESSION_PERSISTENCE: '1' })
  expect(config.env).not.toHaveProperty('CLAUDECODE')
  expect(readJson(config.settingsFile)).toMatchObject({ env })
  expect(statSync(config.settingsFile!).mode & 0o777).toBe(0o600)
  expect(events[1]).toMatchObject({ type: 'status', status: 'idle', detail: 'Через прокси' })
})

test.each([
  { readOnly: false, servers: ['yelto_team', 'docs'], addDirs: ['/place'], released: 1 },
  { readOnly: true, servers: [], addDirs: [], released: 0 },
])("an agent's chat with readOnly $readOnly reaches $servers", async ({ readOnly, servers, addDirs, released }) => {
  const release = vi.fn()
  const card = { name: 'Аня', brief: '', home: data, places: ['', '/place'], writeSkills: true, canMessageAgents: true }
  const context: AgentContext = { agent: { ...card, access: 'full' }, memory: [], skills: [] }
  const { manager, thread, say } = createTestManager({
    agentContext: async () => context,
    agentSession: async () => ({ url: 'http://team', release }),
    netPlan: async () => ({ env: {}, mcpServers: { docs: { url: 'http://docs' } } }),
  })
  const { config, chatId } = await say(await thread({ kind: 'agent', agentId: 'ann', readOnly }))
  expect(Object.keys(readJson(config.mcpConfigFile).mcpServers)).toEqual(servers)
  expect(config.addDirs).toEqual(addDirs)
  expect(readFileSync(config.systemPromptFile, 'utf8')).toContain('Тебя зовут Аня.')
  await manager.endProgram(chatId, 'extension-disabled')
  expect(release).toHaveBeenCalledTimes(released)
})

test.each([
  { to: 'read', mode: 'bypassPermissions', becomes: 'plan' },
  { to: 'edits', mode: 'bypassPermissions', becomes: 'acceptEdits' },
  { to: 'edits', mode: 'plan', becomes: 'plan' },
] as const)(
  'a chat in the mode $mode goes on in $becomes once its teammate may only $to',
  async ({ to, mode, becomes }) => {
    const card = {
      name: 'Аня',
      brief: 'было',
      home: data,
      places: ['/place'],
      writeSkills: true,
      canMessageAgents: true,
    }
    let agent: AgentContext['agent'] = { ...card, access: 'full', model: 'opus' }
    const { manager, thread, say } = createTestManager({
      agentContext: async () => ({ agent, memory: [], skills: [] }),
    })
    const chatId = await thread({ kind: 'agent', agentId: 'ann', permissionMode: mode })
    const running = await say(chatId)
    const before = agent
    agent = { ...card, access: to, places: [], brief: 'стало', model: 'haiku' }
    await manager.followTeammate('ann', agent, before)
    // The turn under way has no more rights either.
    if (becomes !== mode) {
      expect(running.setOptions).toHaveBeenCalledWith(expect.objectContaining({ permissionMode: becomes }))
    }
    running.end()
    const { config } = await say(chatId)
    expect(config).toMatchObject({ permissionMode: becomes, addDirs: [], model: 'haiku' })
    expect(readFileSync(config.systemPromptFile, 'utf8')).toContain('стало')
  },
)

test.each([
  { name: 'the mode of before', becomes: 'bypassPermissions' },
  { name: 'the one that the user has chosen meanwhile', chosen: 'dontAsk', becomes: 'dontAsk' },
])("a chat whose teammate's access is lowered and given back has $name", async ({ chosen, becomes }) => {
  const card = { name: 'Аня', brief: '', home: data, places: [], writeSkills: true, canMessageAgents: true }
  let agent: AgentContext['agent'] = { ...card, access: 'full' }
  const { manager, thread } = createTestManager({ agentContext: async () => ({ agent, memory: [], skills: [] }) })
  const chatId = await thread({ kind: 'agent', agentId: 'ann' })
  async function allow(access: 'read' | 'edits' | 'full') {
    const before = agent
    agent = { ...card, access }
    await manager.followTeammate('ann', agent, before)
    return manager.get(chatId)?.permissionMode
  }
  expect([await allow('read'), await allow('edits'), await allow('read')]).toEqual(['plan', 'acceptEdits', 'plan'])
  if (chosen) await manager.update(chatId, { permissionMode: chosen })
  expect(await allow('full')).toBe(becomes)
})

test.each([
  { access: 'read', planning: false, approved: 'default' },
  { access: 'read', planning: true, approved: 'default' },
  { access: 'edits', planning: true, approved: 'acceptEdits' },
] as const)(
  'an approved plan gives no rights back that the teammate has lost ($access, planning: $planning)',
  async ({ access, planning, approved }) => {
    const card = { name: 'Аня', brief: '', home: data, places: [], writeSkills: true, canMessageAgents: true }
    let agent: AgentContext['agent'] = { ...card, access: 'full' }
    const { manager, thread, say } = createTestManager({
      agentContext: async () => ({ agent, memory: [], skills: [] }),
    })
    const chatId = await thread({ kind: 'agent', agentId: 'ann' })
    const { config } = await say(chatId)
    if (planning) await manager.update(chatId, { permissionMode: 'plan' })
    const before = agent
    agent = { ...card, access }
    await manager.followTeammate('ann', agent, before)
    // A program at work goes back to the mode that it had itself.
    config.onModeChange?.('bypassPermissions')
    expect(manager.get(chatId)?.permissionMode).toBe(approved)
  },
)

test('a program whose start was planned before the user chose another way is not started', async () => {
  const { manager, deps, thread, say, engines } = createTestManager()
  const chatId = await thread()
  deps.netPlan.mockImplementationOnce(async () => {
    manager.outdatePrograms()
    return { env: { WAY: 'old' } }
  })
  deps.netPlan.mockResolvedValueOnce({ env: { WAY: 'new' } })
  await say(chatId)
  expect(engines.map(({ config }) => config.env.WAY)).toEqual(['new'])
})

test('a turn that is stopped before its program was started never gets to one', async () => {
  const { manager, deps, thread, engines, say } = createTestManager()
  const chatId = await thread()
  const planned = gate()
  deps.netPlan.mockImplementationOnce(async () => {
    await planned.opened
    return { env: {} }
  })
  const sent = manager.send({ chatId, text: 'удали всё' })
  await vi.waitFor(() => expect(deps.netPlan).toHaveBeenCalled())
  expect(await manager.stop(chatId)).toBe(true)
  planned.open()
  expect([await sent, engines]).toMatchObject([{ ok: false }, []])
  expect((await say(chatId)).turns).toMatchObject([{ text: 'привет' }])
})

test('a turn that is stopped while the running program takes its options gets to no other', async () => {
  const { manager, thread, say, engines } = createTestManager()
  const chatId = await thread()
  const engine = await say(chatId)
  engine.end()
  const taken = gate()
  engine.setOptions.mockReturnValueOnce(taken.opened)
  const sent = manager.send({ chatId, text: 'удали всё', model: 'opus' })
  await vi.waitFor(() => expect(engine.setOptions).toHaveBeenCalled())
  expect(await manager.stop(chatId)).toBe(true)
  taken.open()
  expect([await sent, engines.length]).toMatchObject([{ ok: false }, 1])
})

test('places are limited, also for chats that start at once, and the longest idle gives way', async () => {
  const { manager, settings, thread, say, engines } = createTestManager()
  settings.chatMaxConcurrent = 2
  const [a, b, c] = [await thread(), await thread(), await thread()]
  const [first, second, refused] = await Promise.all([say(a), say(b), manager.send({ chatId: c, text: 'а' })])
  expect(refused).toEqual({ ok: false, error: 'уже 2 чата работают одновременно — дождитесь или остановите один' })

  second.end()
  await vi.advanceTimersByTimeAsync(1)
  first.end()
  await say(c)
  expect(engines.filter(({ alive }) => !alive)).toEqual([second])
  expect(manager.get(b)?.status).toBe('idle')
})

test('an agent that waits for the user leaves its place to others, and goes on all the same', async () => {
  const { manager, settings, thread, say } = createTestManager()
  settings.chatMaxConcurrent = 1
  const [a, b, c] = [await thread(), await thread(), await thread()]
  const asking = await say(a)
  expect(manager.hasPlaceFor(b)).toBe(false)
  asking.ask('r')
  expect([manager.hasPlaceFor(a), manager.hasPlaceFor(b)]).toEqual([false, true])
  const second = await say(b)
  expect([manager.hasPlaceFor(c), await manager.send({ chatId: c, text: 'а' })]).toMatchObject([false, { ok: false }])
  await manager.permission(a, 'r', { behavior: 'allow' })
  expect([asking, second].map(({ alive, busy }) => alive && busy)).toEqual([true, true])
  second.end()
  expect([manager.hasPlaceFor(c), await manager.send({ chatId: c, text: 'а' })]).toMatchObject([false, { ok: false }])
  asking.end()
  expect(manager.hasPlaceFor(c)).toBe(true)
  await say(c)
  expect([asking, second].map(({ alive }) => alive)).toEqual([false, false])
})

test.each([
  { minutes: 10, kills: ['idle'] },
  { minutes: 0, kills: [] },
])(
  'with $minutes idle minutes allowed, a resting program gets $kills and a busy one stays',
  async ({ minutes, kills }) => {
    const { settings, thread, say } = createTestManager()
    settings.chatIdleEvictMin = minutes
    const [resting, busy] = [await say(await thread()), await say(await thread())]
    resting.end()
    await vi.advanceTimersByTimeAsync(10 * MINUTE)
    expect(resting.alive).toBe(true)
    await vi.advanceTimersByTimeAsync(MINUTE)
    expect([resting, busy].map(({ kill }) => kill.mock.calls.flat())).toEqual([kills, []])
  },
)

test('what is allowed for the conversation outlives a sleep of its agent, but no other rights', async () => {
  const { manager, thread, say } = createTestManager()
  const chatId = await thread()
  const first = await say(chatId)
  first.config.allowed?.add('ls')
  first.end()
  await vi.advanceTimersByTimeAsync(11 * MINUTE)
  const next = await say(chatId)
  expect([next === first, next.config.allowed]).toEqual([false, new Set(['ls'])])
  next.end()
  await vi.advanceTimersByTimeAsync(11 * MINUTE)
  await manager.update(chatId, { permissionMode: 'plan' })
  expect((await say(chatId)).config.allowed).toEqual(new Set())
})

test('an agent knows what its user has attached, by which it may read that, also after a restart of the application', async () => {
  const { manager, thread, engines } = createTestManager()
  const chatId = await thread()
  const attached = join(data, 'a.pdf')
  writeFileSync(attached, '%PDF')
  await manager.send({ chatId, text: 'Посмотри', attachments: [attached] })
  engines[0]?.end()
  expect(engines[0]?.config.sent).toEqual(new Set([attached]))
  await manager.dispose()
  const next = createTestManager()
  await next.manager.init()
  expect((await next.say(chatId)).config.sent).toEqual(new Set([attached]))
})

type Say = ReturnType<typeof createTestManager>['say']

type Manager = ReturnType<typeof createTestManager>['manager']
const leaveServer = (engine: FakeEngine) => void Object.assign(engine, { backgroundWork: async () => ['vite'] })

/** Has something compute in a project that is none of the chats' folders. Answers what ends it. */
function startTraining(): () => void {
  const system = platform as Required<typeof platform>
  const training = { pid: 7, ppid: 1, group: 7, terminal: '', foreground: -1, stopped: false, name: 'python3' }
  const computingIn = vi
    .spyOn(system, 'computingIn')
    .mockImplementation(async (folder) => (folder === '/' ? [{ ...training, computedMs: 1 }] : []))
  const hasEnvironment = vi.spyOn(system, 'hasEnvironment').mockResolvedValue(true)
  onTestFinished(() => {
    computingIn.mockRestore()
    hasEnvironment.mockRestore()
  })
  return () => void computingIn.mockResolvedValue([])
}

test.each<[does: string, start: (engine: Awaited<ReturnType<Say>>) => void]>([
  ['asks', (engine) => engine.ask('r')],
  ['goes on by itself', (engine) => void Object.assign(engine, { isOnItsOwn: true })],
  ['has left a server running', leaveServer],
  ['has set a timer', (engine) => void Object.assign(engine, { goesOnLater: true })],
])('a program that %s after its turn is not put to sleep', async (_, start) => {
  const { thread, say } = createTestManager()
  const engine = await say(await thread())
  engine.end()
  start(engine)
  await vi.advanceTimersByTimeAsync(20 * MINUTE)
  expect(engine.alive).toBe(true)
})

test.each([
  ['task', { gitBranch: 'yelto/task-1' }, 'human'],
  ['routine', { routineRunId: 'run' }, 'routine'],
] as const)(
  'what the agent of a %s has left running ends with its rest, unless that computes',
  async (name, chat, source) => {
    const endTraining = startTraining()
    const { manager, thread, say } = createTestManager()
    const engine = await say(await thread(chat), 'привет', source)
    engine.end()
    leaveServer(engine)
    await vi.advanceTimersByTimeAsync(20 * MINUTE)
    expect(engine.alive).toBe(true)
    // Who quits hears of it. Tasks are told apart.
    expect(await manager.leavingWork()).toHaveLength(name === 'task' ? 0 : 1)
    endTraining()
    await vi.advanceTimersByTimeAsync(2 * MINUTE)
    expect(engine.alive).toBe(false)
  },
)

test.each(['human', 'yelt'] as const)(
  'a server of the agent in a report of a routine stays once the user goes on there (%s), who hears of it when he quits',
  async (source) => {
    const { manager, thread, say } = createTestManager()
    const chatId = await thread({ routineRunId: 'run' })
    const engine = await say(chatId, 'отчёт', 'routine')
    engine.end()
    leaveServer(engine)
    expect(await manager.leavingWork()).toEqual([])
    expect(await say(chatId, 'а за год?', source)).toBe(engine)
    engine.end()
    await vi.advanceTimersByTimeAsync(20 * MINUTE)
    expect(engine.alive).toBe(true)
    expect(await manager.leavingWork()).toMatchObject([{ id: chatId }])
  },
)

test('a server that an agent has left running is not ended to make room for another chat', async () => {
  const { settings, thread, say } = createTestManager()
  settings.chatMaxConcurrent = 2
  const [server, resting] = [await say(await thread()), await say(await thread())]
  leaveServer(server)
  for (const engine of [server, resting]) engine.end()
  const others = [await say(await thread()), await say(await thread())]
  await vi.waitFor(() => expect(resting.alive).toBe(false))
  expect([server, ...others].map(({ alive }) => alive)).toEqual([true, true, true])
})

test.each<[string, (manager: Manager, engine: FakeEngine) => void]>([
  ['the account', (manager) => manager.outdatePrograms()],
  ['an option', (_, engine) => void Object.assign(engine, { endsWorkNext: () => true })],
])(
  'an agent learns once that its server has ended with its program, which had to start anew for %s',
  async (_, change) => {
    const { manager, thread, say } = createTestManager()
    const chatId = await thread()
    const old = await say(chatId)
    leaveServer(old)
    old.end()
    change(manager, old)
    const next = await say(chatId)
    next.end()
    await say(chatId)
    const told = expect.stringMatching(/работать в фоне, остановлено.*сначала проверь, что .* успело выполниться/)
    expect(next.turns.map(({ recall }) => recall)).toEqual([told, undefined])
  },
)

const ANN: AgentContext['agent'] = {
  name: 'Аня',
  brief: '',
  access: 'full',
  home: '/',
  places: [],
  writeSkills: true,
  canMessageAgents: true,
}

test.each<[string, (manager: Manager, engine: FakeEngine) => unknown]>([
  ['a server of tools', (manager) => manager.outdatePrograms(undefined, true)],
  ['a note', (manager) => manager.followTeammate('ann', ANN, ANN)],
  ['an option', (_, engine) => void Object.assign(engine, { endsWorkNext: () => true })],
])('%s that is new waits for the training of the agent, unlike what the user has taken away', async (_, change) => {
  const { manager, thread, say, events } = createTestManager({
    agentContext: async () => ({ agent: ANN, memory: [], skills: [] }),
  })
  const chatId = await thread({ kind: 'agent', agentId: 'ann' })
  const begin = async () => {
    const engine = await say(chatId)
    engine.end()
    leaveServer(engine)
    await change(manager, engine)
    return engine
  }
  const endTraining = startTraining()
  const first = await begin()
  expect(await say(chatId, 'как идёт обучение?')).toBe(first)
  expect(events).toContainEqual(expect.objectContaining({ detail: expect.stringContaining('работа в фоне (python3)') }))
  first.end()
  endTraining()
  const second = await begin()
  expect([second === first, first.alive]).toEqual([false, false])
  startTraining()
  manager.outdatePrograms()
  expect(await say(chatId)).not.toBe(second)
  expect(second.alive).toBe(false)
})

const SERVER = 'node server.js'
const DOWNLOAD = 'python3 collect.py'
/** The agent's program knows nothing of it any more. */
const SENT_AWAY = 'nohup node server.js'
/** It has a window of its own on a port. */
const TOOLS = 'node tools.js'

test.each([
  ['a download', [DOWNLOAD], {}, true],
  ['a download beside a server', [SERVER, DOWNLOAD], {}, true],
  ['a download beside a server that it has sent away', [SENT_AWAY, DOWNLOAD], {}, true],
  ['a download beside a watcher', ['node_modules/.bin/tsc --watch', DOWNLOAD], {}, true],
  ['a helper beside a server', [SERVER], { awaitsHelpers: true }, true],
  ['a server', [SERVER], {}, false],
  ['a watcher', ['node_modules/.bin/tsc --watch'], {}, false],
  ['a log on the screen', ['tail -n 20 -f app.log'], {}, false],
  ['containers', ['docker compose -f dev.yml up --build'], {}, false],
])('an agent that has left %s gets a new server of tools only when nothing is lost by it', async (...row) => {
  const [, commands, state, stays] = row
  const system = platform as Required<typeof platform>
  const others = { terminal: '', foreground: -1, stopped: false, name: 'node' }
  const agent = { ...others, pid: 10, ppid: process.pid, group: 10 }
  const lines = new Map([[agent.pid, TOOLS]])
  // Codex runs each command within another one, which is its sandbox.
  const programs = [agent].concat(
    ...commands.map((command, at) => {
      const [outer, inner] = [at * 2 + 20, at * 2 + 21]
      lines.set(outer, command).set(inner, command)
      const start = { ...others, pid: outer, ppid: command === SENT_AWAY ? 1 : agent.pid, group: outer }
      return [start, { ...others, pid: inner, ppid: outer, group: inner }]
    }),
  )
  const isServer = (pid: number) => [SERVER, SENT_AWAY, TOOLS].includes(lines.get(pid) ?? '')
  const looks = [
    vi.spyOn(system, 'markedPrograms').mockResolvedValue(programs),
    vi.spyOn(system, 'listening').mockImplementation(async (pids) => pids.filter(isServer)),
    vi.spyOn(system, 'processCommandLine').mockImplementation(async (pid) => lines.get(pid) ?? ''),
  ]
  onTestFinished(() => {
    for (const look of looks) look.mockRestore()
  })
  const { manager, thread, say } = createTestManager()
  const engine = await say(await thread())
  engine.end()
  const jobs = commands.filter((command) => command !== SENT_AWAY)
  Object.assign(engine, { ...state, backgroundWork: async () => jobs })
  const named = jobs.map((command) => `«${command}»`).join(', ')
  expect(await manager.leftWork(engine.chatId)).toBe(stays ? named : undefined)
  manager.outdatePrograms(undefined, true)
  expect((await say(engine.chatId)) === engine).toBe(stays)
})

test('what others than the user send ends no training, since nobody may be there to be asked', async () => {
  const { manager, thread, say, events } = createTestManager()
  const chatId = await thread()
  const engine = await say(chatId)
  engine.end()
  leaveServer(engine)
  const endTraining = startTraining()
  manager.outdatePrograms()
  await manager.update(chatId, { unread: false })
  // The user has written himself, and has not answered yet when the first of them comes.
  const answered = manager.waitForUser(chatId, 'Прервать python3?')
  for (const [text, source] of [
    ['готово', 'agent'],
    ['готово', 'agent'],
    ['готово', 'agent'],
    ['/clear', 'yelt'],
  ] as const) {
    const refusal = { ok: false, error: expect.stringContaining('ещё работает python3') }
    expect(await manager.send({ chatId, text }, source)).toEqual(refusal)
    expect(engine.alive).toBe(true)
    answered()
  }
  // In any other state the page would take no more messages.
  expect(reduceChatEvents(chatId, events).status).toBe('idle')
  const told = events.filter((event) => event.type === 'status' && event.detail)
  expect(told).toMatchObject([{ detail: expect.stringMatching(/Другой агент.*python3/) }])
  expect(manager.get(chatId)?.unread).toBe(true)
  endTraining()
  expect(await manager.send({ chatId, text: 'готово' }, 'agent')).toMatchObject({ ok: true })
})

test("the user's own message is taken while it is looked up whether a colleague's has to wait", async () => {
  const { manager, thread, say } = createTestManager()
  const chatId = await thread()
  const engine = await say(chatId)
  engine.end()
  leaveServer(engine)
  startTraining()
  const { open, opened } = gate()
  vi.spyOn(platform as Required<typeof platform>, 'computingIn').mockImplementation(() => opened.then(() => []))
  manager.outdatePrograms()
  const sent = manager.send({ chatId, text: 'готово' }, 'agent')
  expect(await manager.send({ chatId, text: 'как идёт?' })).toMatchObject({ ok: true })
  open()
  expect(await sent).toEqual(BUSY)
})

const ENDS_PROGRAM: [what: string, act: (manager: Manager, chatId: string) => Promise<unknown>][] = [
  ['clears the memory', (manager, chatId) => manager.send({ chatId, text: '/clear' })],
  ['chooses another program', (manager, chatId) => manager.update(chatId, { engine: 'codex' })],
]

test.each<(typeof ENDS_PROGRAM)[number]>([
  ...ENDS_PROGRAM,
  [
    'writes after a change of the account',
    (manager, chatId) => {
      manager.outdatePrograms()
      return manager.send({ chatId, text: 'ещё' })
    },
  ],
  ['chooses other effort with his message', (manager, chatId) => manager.send({ chatId, text: 'ещё', effort: 'high' })],
])("whoever %s during a turn of the agent's own is told to wait, and it goes on", async (_, act) => {
  const { manager, thread, say } = createTestManager()
  const engine = await say(await thread())
  engine.end()
  engine.isOnItsOwn = true
  // Claude Code can't take some options in place while it has timers.
  Object.assign(engine, { endsWorkNext: () => true })
  engine.emit({ type: 'turn.start', turnId: 'own', text: '', source: 'self' })
  const answer = await act(manager, engine.chatId).catch((error: Error) => ({ ok: false, error: error.message }))
  expect(answer).toMatchObject({ ok: false, error: expect.stringMatching(/дождитесь/) })
  expect(engine.alive).toBe(true)
})

test.each(ENDS_PROGRAM)('whoever %s hears that the server of the agent has ended with it', async (_, act) => {
  const { manager, thread, say, events } = createTestManager()
  const engine = await say(await thread())
  engine.end()
  leaveServer(engine)
  // A switch may still fail after that.
  await act(manager, engine.chatId).catch(() => {})
  expect(events).toContainEqual(expect.objectContaining({ detail: expect.stringContaining('серверы') }))
})

test('the program that takes a chat over learns that the server of the one before has ended', async () => {
  const { manager, deps, thread, say } = createTestManager()
  deps.handoff.mockResolvedValue({ ok: true, sessionId: 'new', conversationId: 'c_1', messages: 2, warnings: [] })
  const engine = await say(await thread())
  engine.end()
  leaveServer(engine)
  await manager.update(engine.chatId, { engine: 'codex' })
  const next = await say(engine.chatId, 'продолжай')
  expect([next.engine, next.turns[0]?.recall]).toEqual(['codex', expect.stringContaining('остановлено')])
})

test('a message that is stopped on its way leaves the program and its server alone', async () => {
  const { manager, thread, say, engines } = createTestManager()
  const engine = await say(await thread())
  engine.end()
  leaveServer(engine)
  const { chatId } = engine
  const stop = vi.spyOn(engine, 'stop').mockResolvedValue()
  const sent = manager.send({ chatId, text: 'удали всё' })
  expect(await manager.stop(chatId)).toBe(true)
  expect([(await sent).ok, engine.alive, engine.turns.length]).toEqual([false, true, 1])
  // The agent may be in a turn of its own.
  expect(stop).toHaveBeenCalled()
  await say(chatId)
  expect([engines.length, engine.turns.at(-1)?.text]).toEqual([1, 'привет'])
})

test('whoever stops a message that the program has to end for hears that its server has ended too', async () => {
  const { manager, thread, say, events } = createTestManager()
  const engine = await say(await thread())
  engine.end()
  leaveServer(engine)
  const { chatId } = engine
  const [waits, over] = [gate(), gate()]
  vi.spyOn(engine, 'send').mockImplementationOnce(async () => {
    engine.busy = true
    waits.open()
    await over.opened
    throw new Error('отменено')
  })
  vi.spyOn(engine, 'stop').mockImplementationOnce(async () => {
    engine.alive = engine.busy = false
    over.open()
  })
  const sent = manager.send({ chatId, text: 'ещё' })
  await waits.opened
  await manager.stop(chatId)
  expect(await sent).toMatchObject({ ok: false })
  expect(events).toContainEqual(expect.objectContaining({ detail: expect.stringContaining('серверы') }))
  expect((await say(chatId, 'продолжай')).turns[0]?.recall).toContain('остановлено')
})

test('a program that is slow to start keeps its place', async () => {
  const { manager, deps, thread } = createTestManager()
  const [made, started] = [gate(), gate()]
  deps.createEngine.mockImplementation((engine, config) => {
    made.open()
    return Object.assign(new FakeEngine(engine, config), { starting: started.opened })
  })
  const chatId = await thread()
  const sent = manager.send({ chatId, text: 'а' })
  await made.opened
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  started.open()
  expect([(await sent).ok, await manager.stop(chatId)]).toEqual([true, true])
})

test('the next program waits until the last has left the session', async () => {
  const { manager, deps, thread, say } = createTestManager()
  const chatId = await thread()
  const old = await say(chatId)
  const exit = gate()
  old.waitForExit.mockReturnValue(exit.opened)
  old.end()
  await vi.advanceTimersByTimeAsync(11 * MINUTE)
  const next = say(chatId)
  // A start that did not wait would read the journal in between, and ask for its plan.
  for (let count = 0; count < 3; count++) await manager.load(chatId)
  expect(deps.netPlan).toHaveBeenCalledTimes(1)
  exit.open()
  expect((await next).config.sessionId).toBe(`s-${chatId}`)
})

test('rights that the running program did not give up are gone by the next turn', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { manager, thread, say } = createTestManager()
  const chatId = await thread({ permissionMode: 'bypassPermissions', model: 'opus' })
  const old = await say(chatId)
  old.end()
  await manager.send({ chatId, text: 'а', model: 'opus', effort: 'a b' })
  await manager.update(chatId, { model: 'a b' })
  expect(old.setOptions.mock.calls).toEqual([[{ model: '' }]])

  old.setOptions.mockRejectedValue(new Error('Сначала остановите задание'))
  await manager.update(chatId, { permissionMode: 'plan' })
  old.end()
  expect((await say(chatId)).config.permissionMode).toBe('plan')
  expect(old.kill).toHaveBeenCalledWith('options')
})

test('a chat that is removed while its start is prepared gets no program and no folder', async () => {
  const { manager, deps, thread, engines } = createTestManager()
  const [asked, planned] = [gate(), gate()]
  deps.netPlan.mockImplementation(() => {
    asked.open()
    return planned.opened.then(() => ({ env: {} }))
  })
  const chatId = await thread({ cwd: data })
  const sent = manager.send({ chatId, text: 'а' })
  await asked.opened
  const removed = manager.remove(chatId)
  planned.open()
  expect(await Promise.all([sent, removed])).toEqual([{ ok: false, error: 'чат не найден' }, true])
  expect([engines, readdirSync(join(data, 'threads'))]).toEqual([[], []])
})

test('a request that nobody watches is denied after half an hour; the human has all the time', async () => {
  const { deps, thread, say, events } = createTestManager()
  const chatId = await thread()
  const engine = await say(chatId, 'по расписанию', 'routine')
  engine.ask('r')
  await vi.advanceTimersByTimeAsync(30 * MINUTE - 1)
  expect(engine.pendingRequests).toEqual(['r'])
  await vi.advanceTimersByTimeAsync(1)
  const message = expect.stringMatching(/^Человек не ответил на запрос за 30 мин — /)
  expect(events.at(-1)).toMatchObject({ type: 'permission.resolved', decision: { behavior: 'deny', message } })
  engine.end()
  expect(events.at(-1)).toMatchObject({ type: 'turn.end', unanswered: true })
  const unanswered = { reason: 'error', text: expect.stringContaining('никто не ответил') }
  expect(deps.attention.mock.lastCall?.[0]).toMatchObject(unanswered)
  // Without an answer its program would never end.
  engine.ask('after the turn')
  await vi.advanceTimersByTimeAsync(30 * MINUTE)
  expect(engine.pendingRequests).toEqual([])

  await say(chatId)
  engine.ask('r')
  await vi.advanceTimersByTimeAsync(24 * 60 * MINUTE)
  expect(engine.pendingRequests).toEqual(['r'])
  engine.end()
  expect(events.at(-1)).not.toHaveProperty('unanswered')
})

test.each([
  ["the user's own chat waits for him", {}, true],
  ['a chat that a colleague has opened does not', { answersTo: 'asker' }, false],
  ['nor does the run of a routine', { routineRunId: 'run' }, false],
])('in a turn that nobody typed, as after an update, %s', async (_what, chat, waits) => {
  const { thread, say } = createTestManager()
  const engine = await say(await thread(chat), 'Продолжай', 'agent')
  engine.ask('r')
  await vi.advanceTimersByTimeAsync(24 * 60 * MINUTE)
  expect(engine.pendingRequests.length > 0).toBe(waits)
})

test('another engine gets the conversation, and nothing else happens in the chat meanwhile', async () => {
  const { manager, deps, thread, say, events } = createTestManager()
  const chatId = await thread({ cwd: data, model: 'opus', effort: 'max', permissionMode: 'plan' })
  const old = await say(chatId)
  const toCodex = () => manager.update(chatId, { engine: 'codex', title: 'не применится' })
  await expect(toCodex()).rejects.toThrow('Сначала дождитесь ответа или остановите ход')
  old.end()

  const warnings = ['Рассуждения не перенесены', 'системные врезки не переносятся: 3']
  const result = { conversationId: 'c_1', messages: 2, warnings }
  deps.handoff.mockResolvedValueOnce({ ...result, ok: false, error: 'Нет файла' })
  await expect(toCodex()).rejects.toThrow('Нет файла')
  expect(manager.get(chatId)).toMatchObject({ engine: 'claude', model: 'opus' })

  deps.handoff.mockResolvedValueOnce({ ...result, ok: true, sessionId: 'carried' })
  const switched = toCodex()
  const meanwhile = [toCodex(), manager.send({ chatId, text: 'а' }), manager.update(chatId, { pinned: true })]
  expect(await Promise.allSettled(meanwhile)).toMatchObject([
    { reason: { message: 'Перенос уже выполняется' } },
    { value: { error: 'Беседа переносится в другой движок' } },
    {},
  ])
  expect(await switched).toMatchObject({ engine: 'codex', conversationId: 'c_1', pinned: true, title: 'привет' })
  expect(deps.handoff.mock.lastCall?.[0]).toMatchObject({
    from: { provider: 'claude', sessionId: `s-${chatId}`, cwd: data },
    to: 'codex',
  })
  expect(events.at(-1)).toMatchObject({ type: 'status', detail: 'Рассуждения не перенесены' })
  expect(await say(chatId)).toMatchObject({
    engine: 'codex',
    config: { sessionId: 'carried', model: undefined, effort: undefined, permissionMode: 'plan' },
  })
})

test.each([
  { mode: 'bypassPermissions', engine: 'codex', becomes: undefined },
  { mode: 'acceptEdits', engine: 'codex', becomes: 'acceptEdits' },
  { mode: 'acceptEdits', engine: 'opencode', becomes: undefined },
  { mode: 'plan', engine: 'opencode', becomes: 'plan' },
] as const)('a thread in the mode $mode goes on with $engine in the mode $becomes', async (step) => {
  const { manager, thread } = createTestManager()
  const id = await thread({ permissionMode: 'bypassPermissions' })
  await manager.update(id, { permissionMode: step.mode })
  const { permissionMode, modeBeforePlan } = (await manager.update(id, { engine: step.engine })) ?? {}
  // The page remembers the full rights of before too, unless the record names others.
  expect([permissionMode, modeBeforePlan]).toEqual([step.becomes, step.mode === 'plan' ? 'default' : undefined])
})

test("a teammate's chat takes no more rights to another engine than its card gives", async () => {
  const card = { name: 'Аня', brief: '', home: data, places: [], writeSkills: true, canMessageAgents: true }
  const agent: AgentContext['agent'] = { ...card, access: 'edits' }
  const { manager, thread } = createTestManager({ agentContext: async () => ({ agent, memory: [], skills: [] }) })
  const id = await thread({ kind: 'agent', agentId: 'ann' })
  await manager.update(id, { permissionMode: 'bypassPermissions' })
  expect(await manager.update(id, { engine: 'opencode' })).toMatchObject({ permissionMode: 'acceptEdits' })
})

test('a chat that never ran just changes its engine', async () => {
  const { manager, deps, thread } = createTestManager()
  expect(await manager.update(await thread(), { engine: 'opencode' })).toMatchObject({ engine: 'opencode' })
  expect(deps.handoff).not.toHaveBeenCalled()
})
