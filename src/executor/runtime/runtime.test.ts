import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ExecutionCoordinator, ExecutionRejectedError, ExecutionStore } from '#executor/operations'
import { TaskRefusal } from '#main/team/tasks'
import { type TaskProject, taskInput, taskProject } from '#main/team/tasks/testing'
import type { LoadedChat } from '#shared/programs/chats'
import {
  type CommandInput,
  type CommandKind,
  commandScope,
  type ExecutorSnapshot,
  frameOf,
  type TaskGrant,
} from '#shared/team/executor'
import { sequenceOf, type TaskCreateInput, type TaskRecord } from '#shared/team/tasks'
import { commandHandlers } from './commands.ts'
import { Grants } from './grants.ts'
import { HeadlessTaskRuntime } from './runtime.ts'

const SETTINGS = { chatIdleEvictMin: 1, chatMaxConcurrent: 1, chatBare: false, claudeEffort: '' }

async function startRuntime(project: TaskProject) {
  const store = new ExecutionStore(join(project.home, 'execution'))
  const runtime = new HeadlessTaskRuntime(store)
  const coordinator = new ExecutionCoordinator(store, runtime.handlers())
  onTestFinished(async () => {
    await runtime.close()
    await coordinator.close()
  })
  await runtime.init()
  await coordinator.reconcileAll()
  const request = (kind: CommandKind, target: string, input: CommandInput) => ({
    id: crypto.randomUUID(),
    scope: commandScope(kind, target),
    kind,
    input,
  })
  return {
    runtime,
    coordinator,
    request,
    configure: (...grants: unknown[]) => runtime.read('runtime.configure', { settings: SETTINGS, choices: '', grants }),
    snapshot: () => runtime.read('runtime.snapshot', {}) as Promise<ExecutorSnapshot>,
    /** Answers the operation's receipt once it has ended. */
    async run(kind: CommandKind, target: string, input: CommandInput) {
      const { id } = await coordinator.accept(request(kind, target, input))
      await coordinator.drain()
      return store.get(id)
    },
  }
}

const grantFor = (taskId: string, root: string, more: Partial<TaskGrant> = {}): TaskGrant => ({
  taskId,
  root,
  plans: { claude: { env: { TOKEN: 'секрет' } } },
  environment: { API_TOKEN: 'секрет' },
  background: true,
  needsVpn: false,
  choices: '',
  ...more,
})

const ID = crypto.randomUUID()

test('programs start anew for other servers or choices, and only for other choices they need another grant', () => {
  const grants = new Grants()
  const told = [
    ['', 0],
    ['', 1],
    ['', 1],
    ['other', 1],
  ] as const
  const answers = told.map(([choices, configurations]) => {
    const bringsNews = grants.configure({ settings: { ...SETTINGS, claudeEffort: '' }, choices, configurations })
    return [bringsNews(ID), grants.isOutdated(grantFor(ID, '/'))]
  })
  expect(answers).toEqual([
    [false, false],
    [true, false],
    [false, false],
    [true, true],
  ])
})

test.each<[string, (root: string) => unknown[]]>([
  ['Некорректная конфигурация исполнителя', (root) => Array(51).fill(grantFor(ID, root))],
  ['Некорректное разрешение задачи', (root) => [grantFor('../a', root)]],
  ['Некорректное разрешение задачи', () => [grantFor(ID, '')]],
  ['Некорректное разрешение задачи', (root) => [grantFor(ID, root, { environment: { A: 'x'.repeat(500_000) } })]],
  ['Некорректная сетевая политика', (root) => [{ ...grantFor(ID, root), plans: { gemini: { env: {} } } }]],
  ['Некорректная сетевая политика', (root) => [{ ...grantFor(ID, root), plans: { claude: {} } }]],
  ['Разрешение уже связано с другим проектом', (root) => [grantFor(ID, `${root}/other`)]],
])('grants are refused as a whole: %s', async (message, grants) => {
  const project = taskProject()
  const { configure, snapshot } = await startRuntime(project)
  await configure(grantFor(ID, project.root))
  const good = grantFor(crypto.randomUUID(), project.root)
  await expect(configure(good, ...grants(project.root))).rejects.toThrow(message)
  expect((await snapshot()).grants).toEqual([{ taskId: ID, background: true }])
})

test('a command is refused at the door unless it is about what its sender has seen', async () => {
  const project = taskProject()
  const { configure, run, runtime, coordinator, request, snapshot } = await startRuntime(project)
  const value = { ...taskInput(project.root), execution: 'background' } satisfies TaskCreateInput
  const { id } = value

  await expect(run('task.create', id, { value })).rejects.toThrow('Сначала подтвердите окружение новой задачи')
  await configure(grantFor(id, project.root))
  const unconfirmed = { ...value, confirmedQuality: false }
  await expect(run('task.create', id, { value: unconfirmed })).rejects.toThrow('Подтвердите команды проверки')
  expect(await run('task.create', id, { value })).toMatchObject({ state: 'complete', result: { id, status: 'queued' } })
  await expect(run('task.create', id, { value })).rejects.toThrow('Цель с этим ID уже создана')

  const [task] = (await snapshot()).tasks
  const sequence = sequenceOf(task!)
  const chatId = task!.chatId!
  expect(chatId).toMatch(/^rt-/)
  const stale = { id, expectedSequence: sequence - 1 }
  await expect(run('task.start', id, stale)).rejects.toThrow('Состояние изменилось. Обновите доску перед действием.')
  await expect(run('task.start', ID, { id: ID })).rejects.toThrow('Задача или команда не найдена')
  await expect(run('task.start', id, { id: '../a' })).rejects.toThrow('Некорректная цель команды')
  await expect(coordinator.accept({ ...request('task.start', id, stale), scope: 'task:other' })).rejects.toThrow(
    'Команда не соответствует области исполнения',
  )
  await expect(run('chat.send', chatId, { id: chatId })).rejects.toThrow('Продолжайте задачу кнопкой на доске')
  const change = (value: object) => run('chat.update', chatId, { id: chatId, value })
  expect(await change({ permissionMode: 'acceptEdits' })).toMatchObject({ result: { permissionMode: 'acceptEdits' } })
  expect(await change({ model: 'opus' })).toMatchObject({
    state: 'rejected',
    message: 'Политику задачи меняют на доске между ходами',
  })
  // Refused by the service itself: nothing was done, so there is nothing to look into.
  expect(await run('task.merge', id, { id, expectedSequence: sequence })).toMatchObject({
    state: 'rejected',
    message: 'Нет полностью проверенного кандидата',
  })
  const { revision } = await snapshot()
  expect(await runtime.read('runtime.snapshot', { after: revision })).toMatchObject({ tasks: [], chats: [] })
  expect(await run('task.stop', id, stale)).toMatchObject({ state: 'complete' })
  expect(await runtime.read('runtime.snapshot', { after: revision })).toMatchObject({
    tasks: [{ id, status: 'paused', executor: 'background' }],
    chats: [],
  })

  const { revision: before } = await snapshot()
  await runtime.read('runtime.chat.remove', { id: chatId })
  expect(await runtime.read('runtime.snapshot', { after: before })).toMatchObject({
    gone: [{ kind: 'chats', id: chatId }],
  })

  const answer = { id: chatId, requestId: 'r', decision: { behavior: 'allow' } }
  expect(await runtime.read('runtime.chat.permission', answer)).toBe(false) // nothing was asked
  expect(JSON.stringify(await snapshot())).not.toContain('секрет')
  await expect(runtime.read('runtime.other', {})).rejects.toThrow('Неизвестный метод runtime')
})

test('a check finds what the user has installed since the executor was started', async () => {
  const project = taskProject()
  vi.stubEnv('PATH', process.env.PATH)
  onTestFinished(() => void vi.unstubAllEnvs())
  const bin = join(project.home, 'bin')
  mkdirSync(bin)
  writeFileSync(join(bin, 'newly-installed'), '#!/bin/sh\n', { mode: 0o755 })
  const { configure, run, runtime, snapshot } = await startRuntime(project)
  const quality = { commands: ['newly-installed'], timeoutMs: 60_000, maxFixAttempts: 0 }
  const value = taskInput(project.root, { quality })
  const { id } = value
  await configure(grantFor(id, project.root))
  await run('task.create', id, { value })
  await runtime.read('runtime.configure', { settings: SETTINGS, choices: '', path: `${bin}:${process.env.PATH}` })
  await run('task.check', id, { id, expectedSequence: sequenceOf((await snapshot()).tasks[0]!) })
  await vi.waitFor(async () => {
    const { checks } = (await runtime.read('runtime.task.details', { id })) as TaskRecord
    expect(checks).toEqual([expect.objectContaining({ command: 'newly-installed', ok: true })])
  }, 30_000)
})

test.each([
  ['stop', new Error('Агент не ответил')],
  ['check', new TaskRefusal('Задачу сейчас нельзя проверить')],
])('a %s that fails in the midst of other events does not keep the user from the next one', async (name, error) => {
  const events = [{ seq: 1 }]
  const fail = async () => {
    events.push({ seq: 2 })
    throw error
  }
  const tasks = { list: () => [{ id: ID, events: [...events] }], stop: fail, check: fail }
  const services = { tasks, teams: { list: async () => [] }, failed: () => false } as never
  const kind = `task.${name}`
  const request = { id: ID, scope: commandScope(kind, ID), kind, input: { id: ID, expectedSequence: 1 } }
  const command = commandHandlers(services)[kind]?.execute(request, {} as never)
  await expect(command).rejects.toThrow(ExecutionRejectedError)
})

test.each<[string, CommandKind, number | undefined, string]>([
  ['has made its task', 'task.create', undefined, 'complete'],
  ['had not begun', 'task.start', 0, 'rejected'],
  ['had not begun to merge', 'task.merge', 0, 'rejected'],
  ['was merging', 'task.merge', -1, 'complete'],
  ['had begun something else', 'task.start', -1, 'unknown'],
])('a command that %s when its executor ended holds up the task only in doubt', async (_, kind, seen, state) => {
  const project = taskProject()
  const { configure, run, request, snapshot, coordinator, runtime } = await startRuntime(project)
  const value = taskInput(project.root)
  const { id } = value
  await configure(grantFor(id, project.root))
  await run('task.create', id, { value })
  const sequence = sequenceOf((await snapshot()).tasks[0]!)
  const input = seen === undefined ? { value } : { id, expectedSequence: sequence + seen }
  const cutOff = request(kind, id, input)
  coordinator.store.claim(cutOff)
  await runtime.close()
  await coordinator.close()

  const next = await startRuntime(project)
  expect(next.coordinator.store.get(cutOff.id)?.state).toBe(state)
  const archived = next.run('task.archive', id, { id, expectedSequence: sequence })
  if (state === 'unknown') await expect(archived).rejects.toThrow('Сначала выполните сверку')
  else expect(await archived).toMatchObject({ state: 'complete' })
})

test('a task that needs the application waits while that is away', async () => {
  const project = taskProject()
  const { configure, run, runtime, snapshot } = await startRuntime(project)
  const value = taskInput(project.root)
  const { id } = value
  await configure(grantFor(id, project.root, { background: false }))
  await run('task.create', id, { value })
  await runtime.read('runtime.desktopClosed', {})
  const expectedSequence = sequenceOf((await snapshot()).tasks[0]!)
  const error = 'Для продолжения откройте Desktop: задача зависит от его сети или расширений.'
  expect(await run('task.start', id, { id, expectedSequence })).toMatchObject({ result: { status: 'paused', error } })
})

test.each([
  { name: 'a demanded VPN', more: { needsVpn: true }, isOld: true },
  { name: 'a way that was closed', more: { plans: { claude: { env: {}, block: 'Прокси не отвечает' } } }, isOld: true },
  // Planned anew while that is away, the agent would go on directly.
  { name: 'a proxy', more: { background: false }, isOld: false },
])('whether a grant is made anew for the next turn: $name', ({ more, isOld }) => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const grants = new Grants()
  const grant = grantFor(ID, '/project', more)
  grants.configure({ settings: { ...SETTINGS, claudeEffort: '' }, choices: '', grants: [grant] })
  expect(grants.isOutdated(grant)).toBe(false)
  vi.setSystemTime(Date.now() + 60_000)
  expect(grants.isOutdated(grant)).toBe(isOld)
})

test('a task is told how its network stands when its agent gets a turn, not when the task was made', async () => {
  const project = taskProject()
  const { configure, run, runtime, coordinator, snapshot } = await startRuntime(project)
  const value = taskInput(project.root)
  const { id } = value
  const grant = grantFor(id, project.root, { background: false, needsVpn: true })
  await configure(grant)
  await run('task.create', id, { value })

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 })
  onTestFinished(() => void vi.useRealTimers())
  await runtime.read('runtime.heartbeat', {})
  const { store } = coordinator
  const publish = store.publish.bind(store)
  vi.spyOn(store, 'publish').mockImplementation((stream, type, news) => {
    if (type === 'grant.wanted') void configure({ ...grant, plans: { claude: { env: {}, block: 'Нужен VPN' } } })
    return publish(stream, type, news)
  })
  const [task] = (await snapshot()).tasks
  const started = await run('task.start', id, { id, expectedSequence: sequenceOf(task!) })
  expect(started).toMatchObject({ result: { status: 'paused', error: 'Нужен VPN' } })
  // The program of an earlier turn may still run, and must not get this one.
  const { events } = (await runtime.read('runtime.chat.load', { id: task?.chatId })) as LoadedChat
  expect(events).toEqual([])
})

test("a message's turn bears its name, by which the page of the next start knows that it was taken", async () => {
  const project = taskProject()
  const bin = join(project.home, 'bin')
  mkdirSync(bin)
  writeFileSync(join(bin, 'claude'), '#!/bin/sh\ncat', { mode: 0o755 })
  vi.stubEnv('PATH', `${bin}:${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { configure, run, runtime, snapshot } = await startRuntime(project)
  const value = taskInput(project.root)
  const { id } = value
  await configure(grantFor(id, project.root))
  await run('task.create', id, { value })
  const [task] = (await snapshot()).tasks
  await run('task.start', id, { id, expectedSequence: sequenceOf(task!), args: ['Коротко', 'message'] })
  const { events } = (await runtime.read('runtime.chat.load', { id: task?.chatId })) as LoadedChat
  expect(events).toContainEqual(expect.objectContaining({ type: 'turn.start', messageId: 'message' }))
})

test('however much has been done, answers fit into frames, and the application gets every task', async () => {
  const project = taskProject()
  const folder = join(project.home, 'execution', 'tasks')
  mkdirSync(folder, { recursive: true })
  const output = 'я'.repeat(64_000)
  const checks = [{ command: 'npm test', ok: true, output, durationMs: 1 }]
  const eventsOf = (count: number, message: string) =>
    Array.from({ length: count }, (_event, at) => ({ seq: at + 1, at, type: 'done', message }))
  for (let at = 0; at < 2000; at++) {
    const id = crypto.randomUUID()
    const { quality, ...input } = taskInput(project.root, { id, instruction: 'я'.repeat(1000) })
    const record = { ...input, quality, version: 1, requestHash: 'a', mode: 'agent', teamMode: 'solo', status: 'done' }
    // Long outputs in all of them would keep the disk busy for minutes.
    const text = at % 20 === 0 ? output : 'Готово'
    const more = { createdAt: at, updatedAt: at, fixAttempts: 0, target: { kind: 'local' }, result: text }
    const events = eventsOf(at > 0 ? 5 : 20, text.slice(0, 6000))
    const done = at > 0 ? { events } : { checks: Array(40).fill(checks[0]), events }
    const journal = { ...record, ...more, ...done }
    writeFileSync(join(folder, `${id}.json`), JSON.stringify(journal))
  }
  const { runtime } = await startRuntime(project)
  const tasks: TaskRecord[] = []
  let answer = { revision: 0, more: true }
  while (answer.more) {
    const part = (await runtime.read('runtime.snapshot', { after: answer.revision })) as ExecutorSnapshot
    expect(() => frameOf(part)).not.toThrow()
    tasks.push(...part.tasks)
    answer = part
  }
  expect(new Set(tasks.map(({ id }) => id)).size).toBe(2000)
  expect(tasks.map(sequenceOf).sort((a, b) => b - a)).toEqual([20, ...Array(1999).fill(5)])
  const { id } = tasks.find((task) => sequenceOf(task) === 20)!
  const longest = (await runtime.read('runtime.task.details', { id })) as TaskRecord
  expect(() => frameOf(longest)).not.toThrow()
  expect(longest.checks).toHaveLength(40)
})
