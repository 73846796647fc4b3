import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { initRepo, testRepo } from '#main/base/git/testing'
import { createSettingsInForce } from '#main/base/platform'
import { systemClock } from '#main/base/timing'
import { isTrusted } from '#main/base/trust'
import { createProgramStart } from '#main/library/extension-sessions/testing'
import { profileChatStorage } from '#main/programs/chats'
import { createDataFolder } from '#main/programs/chats/testing'
import { AttentionQueue } from '#main/programs/harness/testing'
import { createTestShell } from '#main/window/shell/testing'
import { createEvents } from '#shared/base'
import { platform } from '#shared/platform'
import { createAgentHome } from '../../../../tests/agents/home.ts'
import { takeResumeChats, writeResumeChats } from './resume-chats.ts'
import { type ChatServiceDeps, createChatService } from './subsystem.ts'

const MINUTE = 60_000

test.each([
  { age: 59 * MINUTE, taken: ['a', 'b'] },
  { age: 61 * MINUTE, taken: [] },
  { age: -2 * MINUTE, taken: [] },
  { age: Number.NaN, taken: [] },
])('a list of chats to continue that is $age ms old gives $taken, once', async ({ age, taken }) => {
  const file = join(createDataFolder(), 'resume-chats.json')
  writeFileSync(file, JSON.stringify({ at: Date.now() - age, chats: ['a', '', 7, 'b', 'a'] }))
  expect([await takeResumeChats(), existsSync(file)]).toEqual([taken, false])
})

/** Real chats, with the stand-ins for the agent programs. */
function startThreads(more: object = {}) {
  createDataFolder()
  const agents = createAgentHome()
  for (const [name, value] of Object.entries({ ...agents.env, AGENT_OPENCODE_VERSION: '1.19.5' })) {
    vi.stubEnv(name, value)
  }
  const threads = createChatService({
    settings: createSettingsInForce(),
    shell: { broadcast() {}, tellAtWork() {}, trusts: async () => true },
    terminals: {},
    extensionSessions: { planProgram: async () => ({ env: {} }), on() {}, release() {} },
    conversations: { handoff: async () => ({ ok: false, error: 'Перенос выключен' }) },
    harness: { attention: { attentionPush() {}, attentionDropWaiting() {} } },
    agents: { registry: { get() {} }, on() {} },
    skills: {},
    library: { on() {} },
    executorChats: { list: () => [], on() {} },
    ...more,
  } as unknown as ChatServiceDeps)
  onTestFinished(async () => {
    await threads.quit.saves[0]?.run()
    agents.remove()
  })
  return { threads, agents }
}

test('chats at work go on after an update, but those of tasks wait for the user as their tasks do', async () => {
  const { threads, agents } = startThreads()
  const begin = async (gitBranch?: string) => {
    const { id } = await threads.manager.create({ kind: 'thread', engine: 'claude', cwd: agents.project, gitBranch })
    await threads.manager.send({ chatId: id, text: 'думай 60' })
    return id
  }
  const ids = [await begin(), await begin('yelto/task-1')]
  const working = () => threads.manager.list({ status: 'working' }).length
  await expect.poll(working, { timeout: 30_000 }).toBe(ids.length)
  expect(threads.freeze()).toBe(1)
  await expect.poll(() => threads.atWork()).toHaveLength(1)
  expect(await takeResumeChats()).toEqual(ids.slice(0, 1))
})

test('the user is asked before he ends a chat whose helpers or timers would go on after its turn', async () => {
  const { threads, agents } = startThreads()
  const { id: chatId } = await threads.manager.create({ engine: 'claude', cwd: agents.project, title: 'Поиск' })
  const named: string[][] = []
  for (const text of ['держи агент поиск', 'держи npm run dev', 'разбуди 600']) {
    await threads.manager.send({ chatId, text })
    await expect.poll(() => threads.manager.get(chatId)?.status, { timeout: 30_000 }).toBe('idle')
    named.push(threads.atWork())
  }
  expect(named).toEqual([['Поиск'], [], ['Поиск']])
})

test('what the agent of a chat has left running is told also while its next turn is under way', async () => {
  const { threads, agents } = startThreads()
  const { id: chatId } = await threads.manager.create({ engine: 'claude', cwd: agents.project, title: 'Поиск' })
  for (const [text, status] of [
    ['держи npm run dev', 'idle'],
    ['думай 60', 'working'],
  ]) {
    await threads.manager.send({ chatId, text: text! })
    await expect.poll(() => threads.manager.get(chatId)?.status, { timeout: 30_000 }).toBe(status)
    expect(await threads.running()).toEqual(['Поиск'])
  }
})

test('the user is called once for what a helper asks, also when the turn ends before he answers', async () => {
  const attention = new AttentionQueue(systemClock)
  const calls: string[] = []
  attention.initAttention({
    broadcast() {},
    goesOn() {},
    pushed: ({ reason }, isNews) => void (isNews && calls.push(reason)),
  })
  const { threads, agents } = startThreads({ harness: { attention } })
  const { id: chatId } = await threads.manager.create({ engine: 'claude', cwd: agents.project })
  const question = 'can_use_tool {"tool_name":"Bash","input":{"command":"ls"}}'
  await threads.manager.send({ chatId, text: `брось ${question}; скажи раз` })
  const ended = async () => (await threads.manager.load(chatId)).events.some(({ type }) => type === 'turn.end')
  await expect.poll(ended, { timeout: 30_000 }).toBe(true)
  expect([calls, threads.manager.get(chatId)?.status]).toEqual([['permission'], 'needs_you'])
  expect(attention.attentionWaits('chat', chatId)).toMatchObject({ reason: 'permission' })
})

test('after an update only turns that it cut off go on', async () => {
  const { threads, agents } = startThreads()
  const chatWith = async (...events: object[]) => {
    const chat = await threads.manager.create({ engine: 'claude', cwd: agents.project })
    const lines = events.map((event) => `${JSON.stringify({ chatId: chat.id, ts: 1, turnId: 't', ...event })}\n`)
    writeFileSync(join(profileChatStorage.dir(chat), 'events.jsonl'), lines.join(''))
    return chat.id
  }
  const begun = { type: 'turn.start', text: 'привет' }
  const ended = await chatWith(begun, { type: 'turn.end', status: 'ok' })
  const stopped = await chatWith(begun, { type: 'turn.end', status: 'stopped' })
  const cutOff = await chatWith(begun)
  writeResumeChats([ended, stopped, cutOff])

  vi.useFakeTimers({ toFake: ['setTimeout'] })
  threads.start[0]?.run()
  await vi.waitUntil(() => vi.getTimerCount() > 0)
  vi.advanceTimersByTime(6000)
  vi.useRealTimers()
  await threads.resumed()
  const textOf = (chatId: string) => threads.manager.readText(chatId, 1)
  expect(await textOf(cutOff)).toContain('Продолжай')
  for (const chatId of [ended, stopped]) expect(await textOf(chatId)).toContain('привет')
})

test('a long chat is read in three steps: its last events, its end, and all of it', async () => {
  const { threads, agents } = startThreads()
  const chat = await threads.manager.create({ engine: 'claude', cwd: agents.project })
  const ended = { chatId: chat.id, ts: 1, turnId: 't', type: 'turn.end', status: 'ok' }
  writeFileSync(join(profileChatStorage.dir(chat), 'events.jsonl'), `${JSON.stringify(ended)}\n`.repeat(5000))
  const load = async (...how: [glance: boolean, whole: boolean]) => {
    const { events, truncated } = await threads.requests['chat:load'](chat.id, ...how)
    return [events.length, truncated]
  }
  expect([await load(true, false), await load(false, false), await load(false, true)]).toEqual([
    [200, true],
    [4000, true],
    [5000, false],
  ])
})

test('the connection of OpenCode cannot change under a turn, and a turn after a change of it or the route has the new one', async () => {
  let key = 'first'
  let fetchKey = async () => {}
  const connection = {
    openCodeConnectionEnvReady: async () => ({
      env: { YELTO_OPENCODE_API_KEY: key, YELTO_OPENCODE_PROVIDER: 'openai', YELTO_OPENCODE_MODEL: 'm' },
      model: 'openai/m',
    }),
    async saveOpenCodeConnection(next: string, approve: () => Promise<unknown>) {
      await fetchKey()
      await approve()
      key = next
    },
  }
  const network = createEvents<{ choicesChanged: [] }>('network')
  const planSpawn = vi.fn(async () => ({ env: { ROUTE: 'tunnel' }, settingsEnv: {} }))
  const harness = { attention: { attentionPush() {}, attentionDropWaiting() {} }, openCodeConnection: connection }
  const keys = { storedSecretEnv: () => ({ LIBRARY: 'ключ сервера' }) }
  const keysOpened = async () => {}
  const start = { network: { planSpawn }, harness, keys, keysOpened, prepare: async (plan: object) => plan }
  const planProgram = createProgramStart(start as unknown as Parameters<typeof createProgramStart>[0])
  const release = vi.fn()
  const { threads, agents } = startThreads({ extensionSessions: { planProgram, on: network.on, release }, harness })
  const { requests } = threads
  const { id: chatId } = await requests['thread:create']({ engine: 'opencode', cwd: agents.project })
  const reach = (status: string) =>
    expect.poll(async () => (await requests['chats:list']())[0]?.status, { timeout: 30_000 }).toBe(status)

  fetchKey = async () => {
    await requests['chat:send']({ chatId, text: 'спроси ls' })
    await reach('needs_you')
  }
  await expect(requests['opencode:saveConnection']('second')).rejects.toThrow('перед сменой подключения')
  fetchKey = async () => {}
  await reach('needs_you')
  expect(planSpawn).toHaveBeenCalledWith(expect.objectContaining({ paneId: `chat:${chatId}`, agent: 'custom' }))
  await expect(requests['opencode:saveConnection']('second')).rejects.toThrow('перед сменой подключения')
  await expect(requests['opencode:removeConnection']()).rejects.toThrow('перед удалением подключения')
  await requests['chat:stop'](chatId)
  await reach('stopped')

  await requests['opencode:saveConnection']('second')
  expect(release).toHaveBeenLastCalledWith(`chat:${chatId}`)
  await requests['chat:send']({ chatId, text: 'привет' })
  await reach('idle')

  planSpawn.mockResolvedValue({ env: { ROUTE: 'another' }, settingsEnv: {} })
  network.emit('choicesChanged')
  await requests['chat:send']({ chatId, text: 'ещё' })
  await reach('idle')
  expect(agents.runs('opencode').filter(({ args }) => args.includes('serve'))).toMatchObject([
    { env: { YELTO_OPENCODE_API_KEY: 'first', ROUTE: 'tunnel' } },
    { env: { YELTO_OPENCODE_API_KEY: 'second', ROUTE: 'tunnel' } },
    { env: { ROUTE: 'another' } },
  ])

  const { id } = await requests['thread:create']({ engine: 'claude', cwd: agents.project })
  await requests['chat:send']({ chatId: id, text: 'привет' })
  await expect
    .poll(() => agents.runs('claude'), { timeout: 30_000 })
    .toMatchObject([{ env: { ROUTE: 'another', LIBRARY: 'ключ сервера' } }])
})

test('before a teammate starts, the user is asked about its places too', async () => {
  const place = testRepo({ '.nvmrc': '20' }).root
  const asked: unknown[] = []
  const registry = { init: async () => {}, get: () => ({ places: [place] }), context: async () => undefined }
  const trusts = async (folder: string, _program: string, { more }: { more(): Promise<string[]> }) =>
    asked.push([folder, await more()]) > 1 ? undefined : true
  const { threads, agents } = startThreads({
    agents: { registry, on() {} },
    shell: { broadcast() {}, tellAtWork() {}, trusts },
  })
  writeFileSync(join(agents.project, '.nvmrc'), '20')
  const { id } = await threads.manager.create({ kind: 'thread', engine: 'claude', cwd: agents.project })
  expect(await threads.requests['chat:send']({ chatId: id, text: 'привет' })).toMatchObject({ ok: false })
  // The version of Node.js is that of the folder in which it starts.
  expect(asked).toEqual([
    [agents.project, ['.nvmrc']],
    [place, []],
  ])
})

test.each([
  ['.nvmrc', 1],
  ['.yeltomemory/План.md', 1],
  ['package.json', 0],
])(
  'before a chat in a project whose trust gives its agent no more than %s, %i question is asked',
  async (name, times) => {
    const { shell, desktop } = await createTestShell(createSettingsInForce())
    const message = vi.spyOn(desktop.dialogs, 'message').mockResolvedValue(0)
    const { threads, agents } = startThreads({ shell })
    const project = join(agents.home, 'cloned')
    initRepo(project, { [name]: '20' })
    const send = async () => {
      const { id: chatId } = await threads.manager.create({ engine: 'claude', cwd: project })
      return threads.requests['chat:send']({ chatId, text: 'привет' })
    }
    expect(await Promise.all([send(), send()])).toMatchObject([{ ok: true }, { ok: true }])
    expect([message.mock.calls.length, await isTrusted(project)]).toEqual([times, times > 0])
  },
)

test('«Стоп» while it is looked up whether there is something to ask keeps the message from the agent', async () => {
  const trusts = async () => {
    await setImmediate()
    await threads.requests['chat:stop'](chatId)
    return true
  }
  const { threads, agents } = startThreads({ shell: { broadcast() {}, tellAtWork() {}, trusts } })
  const { id: chatId } = await threads.manager.create({ engine: 'claude', cwd: agents.project })
  const sent = await threads.requests['chat:send']({ chatId, text: 'привет' })
  expect([sent, agents.runs('claude')]).toEqual([{ ok: false, error: expect.stringContaining('прерван') }, []])
})

test('what the user chooses for a chat while he is asked holds, and not what came with the message', async () => {
  const trusts = async () => {
    await threads.requests['chat:update'](chatId, { permissionMode: 'plan', model: '' })
    return true
  }
  const { threads, agents } = startThreads({ shell: { broadcast() {}, tellAtWork() {}, trusts } })
  const before = { model: 'opus', effort: 'low', permissionMode: 'bypassPermissions' }
  const { id: chatId } = await threads.manager.create({ engine: 'claude', cwd: agents.project, ...before })
  const sent = await threads.requests['chat:send']({ chatId, text: 'привет', ...before, effort: 'high' })
  const { model, effort, permissionMode } = threads.manager.get(chatId) ?? {}
  expect([sent.ok, model, effort, permissionMode]).toEqual([true, undefined, 'high', 'plan'])
})

test('the user is asked before the training of the agent ends for a message to another account, a cleared memory, another program or a deletion', async () => {
  const { shell, desktop } = await createTestShell(createSettingsInForce())
  const message = vi.spyOn(desktop.dialogs, 'message')
  const extensionSessions = createEvents<{ choicesChanged: [] }>('extension-sessions')
  const { threads, agents } = startThreads({
    shell: { broadcast() {}, tellAtWork() {}, trusts: async () => true, ui: shell.ui },
    extensionSessions: Object.assign(extensionSessions, { planProgram: async () => ({ env: {} }), release() {} }),
  })
  const system = platform as Required<typeof platform>
  const training = { pid: 7, ppid: 1, group: 7, terminal: '', foreground: -1, stopped: false, name: 'python3' }
  vi.spyOn(system, 'computingIn').mockResolvedValue([{ ...training, computedMs: 1 }])
  vi.spyOn(system, 'hasEnvironment').mockResolvedValue(true)
  onTestFinished(() => void vi.restoreAllMocks())

  const { id: chatId } = await threads.manager.create({ engine: 'claude', cwd: agents.project })
  const say = async (text: string) => {
    const { ok } = await threads.requests['chat:send']({ chatId, text })
    await expect.poll(() => threads.manager.get(chatId)?.status, { timeout: 30_000 }).toBe('idle')
    return [ok, message.mock.calls.length, agents.runs('claude').length]
  }
  expect(await say('держи python3 train.py')).toEqual([true, 0, 1])
  expect(await say('держи python3 train.py')).toEqual([true, 0, 1])
  extensionSessions.emit('choicesChanged')
  message.mockResolvedValueOnce(1)
  expect(await say('как идёт?')).toEqual([false, 1, 1])
  expect(threads.manager.isLive(chatId)).toBe(true)
  message.mockResolvedValueOnce(0)
  expect(await say('как идёт?')).toEqual([true, 2, 2])

  expect(await say('держи python3 train.py')).toEqual([true, 2, 2])
  message.mockResolvedValue(1)
  expect(await say('/clear')).toEqual([false, 3, 2])
  await expect(threads.requests['chat:update'](chatId, { engine: 'codex' })).rejects.toThrow('python3')
  await expect(threads.requests['chat:delete'](chatId)).rejects.toThrow('python3')
  expect(threads.manager.isLive(chatId)).toBe(true)
  message.mockResolvedValue(0)
  await threads.requests['chat:delete'](chatId)
  expect(threads.manager.get(chatId)).toBeUndefined()
})

test.each(['', '-worktrees/p-0123456789ab'])(
  'a chat at rest in "<project>%s" knows what its program has got since',
  async (place) => {
    const library = createEvents<{ configured: [root?: string] }>('library')
    const { threads, agents } = startThreads({ library })
    const cwd = `${agents.project}${place}`
    mkdirSync(cwd, { recursive: true })
    const { id: chatId } = await threads.manager.create({ kind: 'thread', engine: 'claude', cwd })
    const programsAfter = async (root: string) => {
      library.emit('configured', root)
      await threads.requests['chat:send']({ chatId, text: 'привет' })
      await expect.poll(() => threads.manager.get(chatId)?.status, { timeout: 30_000 }).toBe('idle')
      return agents.runs('claude').length
    }
    expect(await programsAfter(agents.home)).toBe(1)
    expect(await programsAfter('/elsewhere')).toBe(1)
    expect(await programsAfter(agents.project)).toBe(2)
  },
)
