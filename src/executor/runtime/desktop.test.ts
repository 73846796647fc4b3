import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  ExecutionCoordinator,
  ExecutionRejectedError,
  ExecutionServer,
  ExecutionStore,
  type OperationHandler,
} from '#executor/operations'
import { configuration, createSettingsInForce } from '#main/base/platform'
import { createExecutorClient } from '#main/team/executor-client'
import { DesktopExecutionBridge, NOTHING } from '#main/team/executor-client/testing'
import { taskProject } from '#main/team/tasks/testing'
import { createEvents } from '#shared/base'
import {
  COMMAND_KINDS,
  type ExecutorEndpoint,
  type ExecutorSettings,
  type ExecutorSnapshot,
  type ExecutorTask,
  type Unheard,
} from '#shared/team/executor'
import { removeFolder } from '../../../tests/remove-folder.ts'

// The main process's side of the connection, against an executor whose commands do what the test says.

const ID = crypto.randomUUID()
const NOTHING_UNHEARD: Unheard<unknown> = { attention: [], tasks: [] }

function createExecutor(handler: Partial<OperationHandler>) {
  const directory = mkdtempSync(join(tmpdir(), 'desktop-'))
  onTestFinished(() => removeFolder(directory))
  const runs: unknown[] = []
  const full: OperationHandler = {
    validate: async () => {},
    ...handler,
    execute: async (request, context) => {
      runs.push(request.input)
      return (await handler.execute?.(request, context)) ?? runs.length
    },
  }
  const snapshot: ExecutorSnapshot = { ...NOTHING }
  let endpoint: ExecutorEndpoint | undefined
  let server: ExecutionServer | undefined
  let store: ExecutionStore | undefined
  let isRestarting = false

  const executor = {
    directory,
    runs,
    snapshot,
    /** The tasks that have ended while there was no application. */
    rested: [] as string[],
    starts: 0,
    async start() {
      executor.starts++
      store = new ExecutionStore(directory)
      const coordinator = new ExecutionCoordinator(store, Object.fromEntries(COMMAND_KINDS.map((kind) => [kind, full])))
      server = new ExecutionServer(coordinator, async (method) => {
        if (method === 'runtime.unheard') return { attention: [], tasks: executor.rested.splice(0) }
        if (method === 'runtime.shutdown') return executor.stop()
        return method === 'runtime.snapshot' ? { ...snapshot, cursor: store?.cursor() } : true
      })
      endpoint = await server.listen()
    },
    stop: () => server?.close(),
    /** The application was updated since it has started, and has the same version. */
    outdate() {
      // as if it were a process of its own, which ends
      endpoint = { ...endpoint!, app: configuration.version, pid: 2 ** 30 }
    },
    /** The application, which notices that the executor is gone, does not start a second one meanwhile. */
    async restart() {
      isRestarting = true
      await executor.stop()
      await executor.start()
      isRestarting = false
    },
    publish: (type: string, value: unknown) => store?.publish('runtime', type, value),
    connect() {
      const told: unknown[] = []
      const bridge = new DesktopExecutionBridge({
        directory,
        async endpoint() {
          if (!endpoint) throw new Error('none')
          return endpoint
        },
        start: () => void (isRestarting || executor.start()),
        configuration: async () => ({
          settings: { chatIdleEvictMin: 1, chatMaxConcurrent: 1, chatBare: false, claudeEffort: '' },
          choices: '',
          choicesMade: 0,
        }),
        grantWanted: (taskId) => told.push(taskId),
        chatEvent: (event) => told.push(event),
        attention: (item) => told.push(item),
        attentionDrop: (chatId) => told.push(chatId),
        changed: () => {},
        unheard: ({ tasks }) => told.push(...tasks),
        online: () => {},
        offline: (message) => told.push(message),
        stands: (message) => told.push(message),
      })
      onTestFinished(() => bridge.disconnect())
      return { bridge, told }
    },
  }
  onTestFinished(async () => void (await executor.stop()))
  return executor
}

test('the executor is started once, and the same command twice is done once, also after a restart of the application', async () => {
  const executor = createExecutor({})
  const { bridge } = executor.connect()
  const input = { id: ID, expectedSequence: 3 }
  const both = await Promise.all([bridge.command('task.start', ID, input), bridge.command('task.start', ID, input)])
  expect(both).toEqual([1, 1])
  bridge.disconnect()
  await expect(bridge.list()).rejects.toThrow('Desktop отключён от исполнителя')
  const { bridge: next } = executor.connect()
  expect(await next.command('task.start', ID, input)).toBe(1)
  expect(await next.command('task.start', ID, { id: ID, expectedSequence: 4 })).toBe(2)
  expect([executor.runs.length, executor.starts]).toEqual([2, 1])
})

test('an executor that has outlived an update makes room for one of the new build', async () => {
  const executor = createExecutor({})
  await executor.start()
  executor.outdate()
  executor.rested.push(ID)
  const { bridge, told } = executor.connect()
  await bridge.list()
  await bridge.list()
  expect([executor.starts, told]).toEqual([2, [ID]])
})

test.each(['task.stop', 'chat.update', 'team.remove'] as const)('%s is done as often as it is wanted', async (kind) => {
  const executor = createExecutor({})
  const { bridge } = executor.connect()
  expect(await bridge.command(kind, ID, { id: ID })).toBe(1)
  expect(await bridge.command(kind, ID, { id: ID })).toBe(2)
})

/** The application's client as a whole. */
async function startClient(
  read: NonNullable<ConstructorParameters<typeof ExecutionServer>[1]>,
  handlers: Record<string, OperationHandler> = {},
) {
  const data = mkdtempSync(join(tmpdir(), 'desktop-'))
  vi.stubEnv('YELTO_DATA_DIR', data)
  const store = new ExecutionStore(join(data, 'execution'))
  const server = new ExecutionServer(new ExecutionCoordinator(store, handlers), async (method, params) => {
    const answer = await read(method, params)
    return method === 'runtime.unheard' && answer === true ? NOTHING_UNHEARD : answer
  })
  await server.listen()
  const library = createEvents<{ configured: [root?: string] }>('library')
  const settings = createSettingsInForce()
  const pushed: unknown[] = []
  const sent: unknown[][] = []
  const deps = {
    // On a busy machine the executor may seem away: then another is started, here in vain, and this one is reached.
    dist: data,
    settings,
    shell: { broadcast: (...message: unknown[]) => sent.push(message) },
    network: { choicesForTasks: () => 0, waysLeft() {}, getPolicy: () => ({ mode: 'system' }) },
    extensionSessions: {
      choices: () => '',
      on() {},
      async loaded() {},
      release() {},
      planProgram: async () => ({ env: {} }),
    },
    harness: {
      attention: {
        attentionPush: (item: unknown) => pushed.push(item),
        attentionWaits: (_kind: string, chatId: string) => chatId === 'rt-asks',
      },
    },
    library,
  }
  const client = createExecutorClient(deps as unknown as Parameters<typeof createExecutorClient>[0])
  onTestFinished(async () => {
    await client.quit.kills[0]?.run()
    await server.close()
    vi.unstubAllEnvs()
    removeFolder(data)
  })
  return { ...client, settings, library, store, server, pushed, sent }
}

test('a task whose project is gone can be put away, and its agent gets no turn', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const done: string[] = []
  const handler: OperationHandler = { validate: async () => {}, execute: async ({ kind }) => done.push(kind) }
  const task = { id: ID, root: join(tmpdir(), ID), engine: 'claude', createdAt: 1, events: [] }
  const { tasks } = await startClient(
    async (method) => (method === 'runtime.snapshot' ? { ...NOTHING, tasks: [task] } : true),
    { 'task.archive': handler, 'task.start': handler },
  )
  await tasks.runtimeTaskCommand('task.archive', ID)
  await expect(tasks.runtimeTaskCommand('task.start', ID)).rejects.toThrow('Папка не найдена')
  expect(done).toEqual(['task.archive'])
})

test('a task in the background gets what the user has installed since the start of the application', async () => {
  const paths: unknown[] = []
  const { tasks } = await startClient(async (method, { path }) => {
    if (method === 'runtime.configure') paths.push(path)
    return method === 'runtime.snapshot' ? NOTHING : true
  })
  await tasks.list()
  const { home, root } = taskProject()
  const shell = join(home, 'shell')
  writeFileSync(shell, `#!/bin/sh\nPATH="${home}/new:$PATH"\neval "$2"\n`, { mode: 0o755 })
  vi.stubEnv('SHELL', shell)
  vi.stubEnv('PATH', process.env.PATH)
  await tasks.grantTaskRuntime({ id: ID, root }, ['claude'])
  expect(paths.map((path) => String(path).split(':')[0] === `${home}/new`)).toEqual([false, true])
})

test('tasks in the background hear that their programs have got other servers or plugins', async () => {
  const told: unknown[][] = []
  const { tasks, library } = await startClient(async (method, { choices, configurations }) => {
    if (method === 'runtime.configure') told.push([choices, configurations])
    return method === 'runtime.snapshot' ? NOTHING : true
  })
  await tasks.list()
  expect(told).toHaveLength(1)
  library.emit('configured')
  await vi.waitFor(() => expect(told).toHaveLength(2))
  // The grants are for the same choices, and hold also when the application is closed now.
  expect(told).toEqual([0, 1].map((times) => [told[0]?.[0], times]))
})

test('tasks in the background hear of another effort, which holds from their next start on', async () => {
  const told: unknown[] = []
  const { tasks, settings } = await startClient(async (method, params) => {
    if (method === 'runtime.configure') told.push((params.settings as ExecutorSettings).claudeEffort)
    return method === 'runtime.snapshot' ? NOTHING : true
  })
  await tasks.list()
  settings.adoptSaved({ ...settings.current(), claudeEffort: 'high' })
  await vi.waitFor(() => expect(told).toEqual(['', 'high']))
})

test('however many answers its lists take, the application has them whole, and without what is gone', async () => {
  const task = (id: string) => ({ id, createdAt: Number(id), events: [{ seq: 1 }] })
  const parts = [
    { tasks: [task('1'), task('2')], revision: 2, more: true },
    { tasks: [task('3')], revision: 3 },
    { gone: [{ kind: 'tasks', id: '2' }], revision: 4 },
  ]
  const asked: unknown[] = []
  const { tasks } = await startClient(async (method, { after }) => {
    if (method !== 'runtime.snapshot') return true
    asked.push(after)
    return { ...NOTHING, revision: after, ...parts.shift() }
  })
  const idsOf = async () => (await tasks.list()).tasks.map(({ id }) => id)
  expect([await idsOf(), await idsOf()]).toEqual([
    ['3', '1'],
    ['3', '1'],
  ])
  expect(asked).toEqual([0, 2, 3, 4])
})

test('an application that has just started calls for what nobody could tell since the last one died', async () => {
  const task = { id: ID, createdAt: 1, status: 'done', events: [{ seq: 1 }] }
  const question = { refId: 'rt-a', reason: 'question' }
  let fails = true
  const { tasks, pushed } = await startClient(async (method) => {
    if (method === 'runtime.unheard' && fails) throw new Error('занят')
    if (method === 'runtime.unheard') return { attention: [question], tasks: [ID] }
    return method === 'runtime.snapshot' ? { ...NOTHING, tasks: [task] } : true
  })
  const statuses: string[] = []
  tasks.on('taskChanged', ({ status }) => statuses.push(status))
  await expect(tasks.list()).rejects.toThrow('занят')
  fails = false
  await tasks.list()
  expect([pushed, statuses]).toEqual([[question], ['running', 'done']])
})

test('the user is called once when tasks at work have lost their executor, and it can’t be started again', async () => {
  // The call must not take the place of a question.
  const task = (status: string, at: number) => ({
    id: `${at}`,
    chatId: at === 1 ? 'rt-asks' : `rt-${at}`,
    status,
    createdAt: -at,
    events: [{ seq: 1 }],
  })
  const tasks = ['done', 'running', 'checking'].map(task)
  const client = await startClient(async (method) => (method === 'runtime.snapshot' ? { ...NOTHING, tasks } : true))
  await client.tasks.list()
  const node = vi.spyOn(process, 'execPath', 'get').mockReturnValue('/nowhere/node')
  onTestFinished(() => node.mockRestore())
  await client.server.close()
  const call = {
    kind: 'chat',
    refId: 'rt-2',
    reason: 'waiting',
    text: expect.stringContaining('Перезапустите YeltoCode'),
  }
  await vi.waitFor(() => expect(client.pushed).toMatchObject([call]), 10_000)
})

test('a chat that is opened comes after all that was said in it before, which then counts once', async () => {
  const { chats, tasks, store, sent } = await startClient(async (method) => {
    if (method === 'runtime.chat.load') store.publish('runtime', 'chat.event', { chatId: 'rt-a' })
    return method === 'runtime.snapshot' ? { ...NOTHING, cursor: store.cursor() } : true
  })
  await tasks.list()
  await Promise.all([chats.load('rt-a'), chats.load('rt-a')])
  expect(sent.filter(([channel]) => channel === 'chat:event')).toHaveLength(2)
})

test('the same answer reaches a chat as often as it is given, and no journal keeps it', async () => {
  const answers: unknown[] = []
  const { chats, store } = await startClient(async (method, params) => {
    if (method === 'runtime.chat.permission') answers.push(params)
    return method === 'runtime.snapshot' ? NOTHING : true
  })
  const decision = { behavior: 'allow', answers: { пароль: 'ландыш' } } as const
  for (let time = 0; time < 2; time++) expect(await chats.permission('rt-a', '0', decision)).toBe(true)
  expect(answers).toEqual(Array(2).fill({ id: 'rt-a', requestId: '0', decision }))
  expect(store.list()).toEqual([])
})

test('a command that was refused does not stand in the way of the next one, nor of itself', async () => {
  let refuses = true
  const executor = createExecutor({
    async validate() {
      if (refuses) throw new Error('Состояние изменилось')
    },
    async execute({ input }) {
      if ((input as { value?: string }).value === 'нет') throw new ExecutionRejectedError('Отказ')
    },
  })
  const { bridge } = executor.connect()
  await expect(bridge.command('task.start', ID, { id: ID })).rejects.toThrow('Состояние изменилось')
  refuses = false
  await expect(bridge.command('task.start', ID, { id: ID, value: 'нет' })).rejects.toThrow('Отказ')
  await expect(bridge.command('task.start', ID, { id: ID, value: 'нет' })).rejects.toThrow('Отказ')
  expect(executor.runs).toHaveLength(2)
  await expect(bridge.command('task.start', ID, { id: ID })).resolves.toBe(3)
})

test('what takes long is told to go on, but a message to an agent waits for what becomes of it', async () => {
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 10_000))
  onTestFinished(() => clock.mockRestore())
  const ends: (() => void)[] = []
  const executor = createExecutor({ execute: () => new Promise((resolve) => ends.push(() => resolve('принято'))) })
  const { bridge } = executor.connect()
  const sent = bridge.command('task.start', ID, { id: ID, args: ['Привет'] })
  await vi.waitFor(() => expect(ends).toHaveLength(1))
  const other = crypto.randomUUID()
  await expect(bridge.command('task.merge', other, { id: other })).rejects.toThrow('ещё выполняется')
  for (const end of ends) end()
  expect(await sent).toBe('принято')
})

test('while an outcome is unknown the target takes only a stop, until the user has looked into it', async () => {
  const executor = createExecutor({
    async execute({ kind }) {
      if (kind === 'task.merge') throw new Error('сбой')
    },
  })
  const { bridge } = executor.connect()
  const merge = () => bridge.command('task.merge', ID, { id: ID })
  await expect(merge()).rejects.toThrow(/^Операция \S{36}: нужна сверка исхода\. Повтор не запущен\. Сверить: /)
  await expect(merge()).rejects.toThrow('нужна сверка исхода')
  await expect(bridge.command('task.start', ID, { id: ID })).rejects.toThrow(
    /^Предыдущее действие \S{36} требует сверки\. Новая команда не отправлена\. Сверить: /,
  )
  expect(executor.runs).toHaveLength(1)
  await bridge.command('task.stop', ID, { id: ID })
  const unknown = (await bridge.operations()).find(({ state }) => state === 'unknown')
  await bridge.review(unknown!.id, unknown!.digest, true)
  await expect(bridge.command('task.start', ID, { id: ID })).resolves.toBe(3)
})

test('a command that the executor never got does not keep the target for ever', async () => {
  const executor = createExecutor({})
  const intent = { id: crypto.randomUUID(), scope: `task:${ID}`, kind: 'task.start', digest: 'lost', createdAt: 1 }
  writeFileSync(join(executor.directory, 'desktop-intents.json'), JSON.stringify([intent]))
  const { bridge } = executor.connect()
  await expect(bridge.command('task.start', ID, { id: ID })).resolves.toBe(1)
  const kept = JSON.parse(readFileSync(join(executor.directory, 'desktop-intents.json'), 'utf8'))
  expect(kept).toMatchObject([{ scope: intent.scope, digest: expect.stringMatching(/^[0-9a-f]{64}$/) }])
})

test.each(['{', '[{"id":"a","scope":"b"}]'])(
  "a damaged journal of commands (%s) is kept, and stands in nobody's way",
  async (text) => {
    const executor = createExecutor({})
    writeFileSync(join(executor.directory, 'desktop-intents.json'), text)
    const { bridge } = executor.connect()
    await bridge.command('task.start', ID, { id: ID })
    const kept = readdirSync(executor.directory).filter((name) => name.includes('.broken-'))
    expect(kept.map((name) => readFileSync(join(executor.directory, name), 'utf8'))).toEqual([text])
  },
)

test('an executor that was given leave for a task counts as having one, however soon the application ends', async () => {
  const executor = createExecutor({})
  const { bridge } = executor.connect()
  await bridge.list()
  const isMarkedEmpty = () => existsSync(join(executor.directory, 'empty.flag'))
  await expect.poll(isMarkedEmpty).toBe(true)
  await bridge.grant([
    { taskId: ID, root: '/', plans: {}, environment: {}, background: true, needsVpn: false, choices: '' },
  ])
  expect(isMarkedEmpty()).toBe(false)
})

test('a task that is new since the last look stands before the older ones', async () => {
  const executor = createExecutor({})
  const { bridge } = executor.connect()
  const tasks = ['old', 'new'].map((id, createdAt) => ({ id, createdAt, events: [] }) as unknown as ExecutorTask)
  const idsAfter = async (...changed: ExecutorTask[]) => {
    executor.snapshot.revision++
    executor.snapshot.tasks = changed
    return (await bridge.list()).tasks.map(({ id }) => id)
  }
  expect([await idsAfter(tasks[0]!), await idsAfter(tasks[1]!)]).toEqual([['old'], ['new', 'old']])
})

test('only what was said since the start is passed on, also across a lost connection', async () => {
  const executor = createExecutor({})
  await executor.start()
  executor.publish('chat.event', 'старое')
  const { bridge, told } = executor.connect()
  await bridge.list()
  const isMarkedEmpty = () => existsSync(join(executor.directory, 'empty.flag'))
  await expect.poll(isMarkedEmpty).toBe(true)
  executor.snapshot.recovery.push({ file: 'a', message: 'b', recovered: true })
  executor.snapshot.grants.push({ taskId: ID, background: true })
  await bridge.list()
  await expect.poll(isMarkedEmpty).toBe(false)
  executor.publish('chat.event', 'новое')
  executor.publish('attention', { item: 'вопрос', chatId: 'rt-a' })
  executor.publish('attention.drop', { chatId: 'rt-a' })
  const first = ['новое', 'вопрос', 'rt-a']
  await expect.poll(() => told).toEqual(first)

  vi.spyOn(console, 'error').mockImplementation(() => {})
  await executor.restart()
  executor.publish('chat.event', 'пока не было связи')
  const lost = 'Связь потеряна; команды автоматически не повторяются.'
  await expect.poll(() => told).toEqual([...first, lost, 'пока не было связи'])
  expect(executor.starts).toBe(2)
})
