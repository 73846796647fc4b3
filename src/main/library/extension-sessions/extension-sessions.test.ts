import { execSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createMemoryKeychain } from '#desktop'
import type { ExtensionManager } from '#main/library/extensions'
import { type ExtensionCode, openTestExtensions } from '#main/library/extensions/testing'
import { createNetwork } from '#main/programs/network'
import type { Launch, Terminals } from '#main/programs/terminals'
import { createTestTerminals, testSettings } from '#main/programs/terminals/testing'
import { createEvents } from '#shared/base'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createExtensionSessions } from './subsystem.ts'

const SERVICE = 'https://acme.test'
const AI = {
  id: 'ai',
  title: 'Служба',
  credentialId: 'k',
  protocols: ['anthropic-messages', 'openai-responses'],
  models: [{ id: 'm-1', title: 'М' }],
  baseUrl: `${SERVICE}/v1`,
}

const WITHOUT_VENDOR = {
  CLAUDE_CODE_USE_BEDROCK: '',
  CLAUDE_CODE_USE_VERTEX: '',
  CLAUDE_CODE_USE_FOUNDRY: '',
  ANTHROPIC_CUSTOM_HEADERS: '',
}

const NO_SIGN_IN = { ANTHROPIC_AUTH_TOKEN: '', CLAUDE_CODE_OAUTH_TOKEN: '' }

let folder: string
beforeEach(({ onTestFinished }) => {
  folder = mkdtempSync(join(tmpdir(), 'extension-sessions-'))
  vi.stubEnv('YELTO_DATA_DIR', folder)
  // After all that the test itself closes at its end.
  onTestFinished(() => {
    vi.unstubAllEnvs()
    removeFolder(folder)
  })
})

/** The sessions of an application that runs these panes already. */
function startSessions(manager: ExtensionManager | Error, running: string[] = []) {
  const events = createEvents<{ released: [string]; removed: [string] }>('terminals')
  const terminals = {
    on: events.on as Terminals['on'],
    has: (paneId: string) => running.includes(paneId),
    kill: vi.fn<(paneId: string) => void>(),
    notePane: vi.fn(),
  }
  const settings = testSettings()
  const stored = {
    on: () => () => {},
    keysSettled: async () => {},
    keychain: createMemoryKeychain(),
    state: { loadState: () => Promise.reject(new Error('unreadable')) },
  }
  const network = createNetwork({ settings, shell: { broadcast() {} }, stored, terminals: createTestTerminals([]) })
  const followPanes = vi.fn<typeof network.followPanes>()
  const noteChoice = vi.fn<typeof network.noteChoice>()
  const keys = createEvents<{ changed: []; added: [] }>('keys')
  const late = createEvents<{ keysOpenedLate: [] }>('stored')
  const keyRing = { isLocked: false, env: {}, settled: vi.fn(async () => {}) }
  const endChat = vi.fn(async () => {})
  const isTaskAtWork = vi.fn(() => true)
  const sessions = createExtensionSessions({
    extensions: {
      async installed() {
        if (manager instanceof Error) throw manager
        return manager
      },
      on: () => () => {},
    },
    network: { ...network, followPanes, noteChoice },
    harness: {
      openCodeConnection: { openCodeConnectionEnvReady: () => Promise.reject(new Error('unused')), on: () => () => {} },
    },
    keys: {
      storedSecretEnv: () => (keyRing.isLocked ? {} : keyRing.env),
      isLocked: () => keyRing.isLocked,
      on: keys.on,
    },
    stored: { on: late.on, keysSettled: keyRing.settled },
    terminals,
    endChat,
    isTaskAtWork,
    titleOf: { pane: (id) => `Панель ${id}`, chat: (id) => `Беседа ${id}` },
  })
  const close = () => sessions.quit.kills[0]!.run()
  onTestFinished(close)

  async function launch(paneId: string, agent: string, cwd: string, given: Partial<Launch['extras']> = {}) {
    const extras: Launch['extras'] = { env: {}, settingsEnv: {}, configOverrides: [], ...given }
    const refusal = await sessions.stages.extensionSessions.run({
      options: { paneId, agent, cwd, workspaceId: 'w' },
      extras,
      background: false,
    })
    return { ...extras, refuse: refusal?.refuse }
  }
  return {
    ...sessions,
    terminals,
    endChat,
    isTaskAtWork,
    events,
    close,
    launch,
    keys,
    keyRing,
    openLate() {
      keyRing.isLocked = false
      late.emit('keysOpenedLate')
    },
    isBehind(paneId: string) {
      const [, agent, choice] = noteChoice.mock.calls.findLast(([id]) => id === paneId)!
      return followPanes.mock.calls[0]![0]({ agent, ...choice })
    },
  }
}

async function open(activate: ExtensionCode['activate'] = () => {}, running: string[] = []) {
  const code: ExtensionCode = { activate, invoke: (_kind, _id, input) => input }
  const stop = { dependents: async (_id: string) => {} }
  const app = await openTestExtensions({}, code, { stopDependents: (id) => stop.dependents(id) })
  await app.start()
  const sessions = startSessions(app.manager, running)
  stop.dependents = sessions.stopDependents
  const choose = (engine: string, selection: object) =>
    app.control('selection', { root: app.project, selection: { engine, ...selection } })
  return { ...app, ...sessions, choose }
}

const withProvider = (change: object = {}) =>
  open((call) => call('aiProviders.register', { ...AI, ...change })).then(async (app) => {
    await app.control('credential', { key: 'k', origin: SERVICE, secret: 'tok-123456' })
    return app
  })

test('programs wait for the keys of the library while the key ring asks for its password', async () => {
  const { launch, planProgram, keyRing } = startSessions(new Error('not installed'))
  let open = () => {}
  const opening = new Promise<void>((resolve) => (open = resolve))
  Object.assign(keyRing, { isLocked: true, env: { ACME_KEY: 'k' } })
  keyRing.settled.mockReturnValue(opening)
  const pane = launch('p', 'claude', folder)
  const chat = planProgram({ key: 'chat:c', cwd: folder, root: folder, engine: 'claude' })
  await vi.waitFor(() => expect(keyRing.settled).toHaveBeenCalledTimes(2))
  keyRing.isLocked = false
  open()
  expect((await chat).env).toMatchObject({ ACME_KEY: 'k' })
  expect((await pane).refuse).toBeUndefined()
})

test('programs that did not get the keys in time start anew at rest once the user has opened the key ring', async () => {
  const { launch, planProgram, keyRing, openLate, isBehind, choices, on } = startSessions(new Error('not installed'))
  const changed = vi.fn()
  on('choicesChanged', changed)
  const chat = () => planProgram({ key: 'chat:c', cwd: folder, root: folder, engine: 'claude' })
  // Whoever has waited long enough has them.
  openLate()
  expect(changed).not.toHaveBeenCalled()

  Object.assign(keyRing, { isLocked: true, env: { ACME_KEY: 'k' } })
  await launch('p', 'claude', folder)
  expect((await chat()).env).not.toHaveProperty('ACME_KEY')
  const before = choices()
  expect(isBehind('p')).toBe(false)
  openLate()
  expect(isBehind('p')).toBe(true)
  expect(changed).toHaveBeenCalledOnce()
  expect(choices()).not.toBe(before)
  expect((await chat()).env).toMatchObject({ ACME_KEY: 'k' })
  await launch('p', 'claude', folder)
  expect(isBehind('p')).toBe(false)
})

test('Claude Code pays with the key of the chosen provider and keeps no other sign-in', async () => {
  const app = await withProvider()
  await app.choose('claude', { ai: 'acme.calc/ai', model: 'm-1' })
  const copy = join(folder, 'copy')
  mkdirSync(copy)
  const account = { ANTHROPIC_API_KEY: '', ANTHROPIC_MODEL: 'other', HTTPS_PROXY: 'http://guard' }
  const launch = await app.launch('p', 'claude', copy, {
    mainFolder: app.project,
    env: { ...account, ANTHROPIC_AUTH_TOKEN: 'router', YELTO_CLAUDE_TOKEN: 'router' },
    pinnedEnv: { ...account, YELTO_CLAUDE_TOKEN: 'router' },
    settingsEnv: account,
  })
  const signedIn = {
    ANTHROPIC_BASE_URL: AI.baseUrl,
    ANTHROPIC_API_KEY: '',
    ...NO_SIGN_IN,
  }
  const open = { HTTPS_PROXY: 'http://guard', ...signedIn, ...WITHOUT_VENDOR }
  const key = { YELTO_EXTENSION_AI_KEY: 'tok-123456' }
  expect(launch).toMatchObject({ model: 'm-1', settingsEnv: open, env: { ...open, ...key } })
  expect([launch.settingsEnv, launch.pinnedEnv]).toEqual([open, { ...open, ...key }])
  const printed = execSync(launch.apiKeyHelper!, { env: launch.env, encoding: 'utf8' })
  expect(printed).toBe('tok-123456\n')
  // An upgrade may remove it while the program runs.
  expect(launch.apiKeyHelper).not.toContain(process.execPath)

  const chat = { key: 'chat:c', cwd: copy, root: app.project, engine: 'claude' } as const
  expect((await app.planProgram(chat)).env).toMatchObject({
    ...signedIn,
    ANTHROPIC_API_KEY: 'tok-123456',
  })
})

test('a chosen provider gets no key of another service at which the user has Claude Code work', async () => {
  vi.stubEnv('CLAUDE_CONFIG_DIR', folder)
  vi.stubEnv('ANTHROPIC_DEFAULT_OPUS_MODEL', 'gateway/opus')
  const set = (env: object) => writeFileSync(join(folder, 'settings.json'), JSON.stringify({ env }))
  const users = { CLAUDE_CODE_USE_BEDROCK: '1', ANTHROPIC_CUSTOM_HEADERS: 'x-key: own', ANTHROPIC_MODEL: 'gateway/m' }
  set(users)
  const app = await withProvider()
  await app.choose('claude', { ai: 'acme.calc/ai', model: 'm-1' })
  const chat = { key: 'chat:c', cwd: app.project, root: app.project, engine: 'claude' } as const
  const { env, settingsEnv, apiKeyHelper } = await app.planProgram(chat)
  expect(apiKeyHelper).toBe('')
  expect(env).toMatchObject({ ...WITHOUT_VENDOR, ANTHROPIC_API_KEY: 'tok-123456', ANTHROPIC_DEFAULT_OPUS_MODEL: '' })
  expect(settingsEnv).toEqual({ ...WITHOUT_VENDOR, ...NO_SIGN_IN, ANTHROPIC_BASE_URL: AI.baseUrl, ANTHROPIC_MODEL: '' })

  // In a chat it would win over the provider's key.
  set({ ...users, ANTHROPIC_API_KEY: 'own' })
  expect((await app.planProgram(chat)).block).toContain('ANTHROPIC_API_KEY')
  const pane = await app.launch('p', 'claude', app.project)
  expect([pane.refuse, pane.settingsEnv.ANTHROPIC_API_KEY]).toEqual([undefined, ''])
  expect(pane.apiKeyHelper).toBeTruthy()
})

test('a pane is behind once another service or way out is chosen for the agents of its folder', async () => {
  const app = await withProvider()
  const start = (paneId: string, agent: string) => app.launch(paneId, agent, app.project)
  const behind = () => ['p', 'q'].filter(app.isBehind)
  await Promise.all([start('p', 'claude'), start('q', 'codex')])
  expect(behind()).toEqual([])
  await app.choose('claude', { ai: 'acme.calc/ai', model: 'm-1' })
  expect(behind()).toEqual(['p'])
  await start('p', 'claude')
  expect(behind()).toEqual([])
  await app.choose('claude', {})
  expect(behind()).toEqual(['p'])
})

test('what the user has chosen or allowed for a worktree itself holds there', async () => {
  const app = await withProvider()
  const start = () => app.launch('p', 'claude', app.project, { mainFolder: folder })
  expect((await start()).mcpServers).toBeTruthy()
  await app.choose('claude', { ai: 'acme.calc/ai', model: 'm-1' })
  expect(app.isBehind('p')).toBe(true)
  expect([(await start()).model, app.isBehind('p')]).toEqual(['m-1', false])
})

test('a key that is taken away makes all plans old', async () => {
  const { choices, on, keys } = startSessions(new Error('unused'))
  const changed = vi.fn()
  on('choicesChanged', changed)
  const before = choices()
  keys.emit('changed')
  const now = choices()
  expect(now).not.toBe(before)
  expect(changed).toHaveBeenCalledOnce()
  // Tasks need it for a new server, but the agents of all chats must not lose what they have running.
  keys.emit('added')
  expect(choices()).not.toBe(now)
  expect(changed).toHaveBeenCalledOnce()
})

test('what is secret reaches Codex by its environment, never by its command line', async () => {
  const app = await withProvider()
  await app.choose('codex', { ai: 'acme.calc/ai', model: 'm-1' })
  const { env, configOverrides } = await app.launch('p', 'codex', app.project)
  expect(env).toMatchObject({
    YELTO_EXTENSION_AI_KEY: 'tok-123456',
    YELTO_EXTENSIONS_TOKEN: expect.stringMatching(/^\w{64}$/),
  })
  expect(configOverrides.map((line) => line.replace(/:\d+/, ''))).toEqual([
    'model_provider="yelto_extension"',
    'model="m-1"',
    'model_providers.yelto_extension.name="Служба"',
    `model_providers.yelto_extension.base_url="${AI.baseUrl}"`,
    'model_providers.yelto_extension.env_key="YELTO_EXTENSION_AI_KEY"',
    'model_providers.yelto_extension.wire_api="responses"',
    'mcp_servers.yelto_extensions.url="http://127.0.0.1/mcp/"',
    'mcp_servers.yelto_extensions.bearer_token_env_var="YELTO_EXTENSIONS_TOKEN"',
    'mcp_servers.yelto_extensions.tool_timeout_sec=660',
  ])
})

test('a session that cannot have its provider does not start, and no other program is concerned', async () => {
  const app = await withProvider()
  await app.choose('claude', { ai: 'acme.calc/ai', model: 'm-1' })
  const refusal = async () => (await app.launch('p', 'claude', app.project)).refuse
  await app.control('credential', { key: 'k', origin: SERVICE, secret: 'x' })
  expect(await refusal()).toBeUndefined()
  await app.call('credentials.remove', 'k')
  expect(await refusal()).toMatch(/^Подключение не найдено\. .*«Расширения приложения»/)
  await app.control('revokeRoots')
  expect(await refusal()).toContain('Доступ подключения к этой папке отозван')
  expect((await app.launch('q', 'codex', app.project)).refuse).toBeUndefined()
  expect((await app.launch('r', 'shell', app.project)).refuse).toBeUndefined()
  await app.choose('claude', {})
  expect(await refusal()).toBeUndefined()
})

async function connect(url: string, token?: string) {
  const headers = token ? { Authorization: `Bearer ${token}` } : undefined
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }) as never)
  onTestFinished(() => client.close())
  return client
}
const urlIn = (servers: Record<string, unknown> = {}) =>
  (servers.yelto_extensions as { env: Record<string, string> }).env.YELTO_MCP_URL!

test('a pane calls the tools of its folder beside those that it has already, until it ends', async () => {
  const app = await open()
  const { mcpServers } = await app.launch('p', 'claude', app.project, { mcpServers: { 'yelto-browser': {} } })
  expect(Object.keys(mcpServers!)).toEqual(['yelto-browser', 'yelto_extensions'])
  const client = await connect(urlIn(mcpServers))
  const [tool] = (await client.listTools()).tools
  expect(await client.callTool({ name: tool!.name, arguments: { a: 1, b: 2 } })).toMatchObject({
    content: [{ type: 'text', text: '{"a":1,"b":2}' }],
  })
  app.events.emit('released', 'p')
  await vi.waitFor(async () => expect(await client.listTools().catch(String)).toContain('неверный токен'))
})

test('sessions with the same network provider share one tunnel, also when they start together', async () => {
  const proxy = createServer().listen(0, '127.0.0.1')
  await once(proxy, 'listening')
  const { port } = proxy.address() as AddressInfo
  const register = (address: string) => ({ id: 'vpn', title: 'VPN', config: `http://${address}` })
  const app = await open((call) => call('networkProviders.register', register(`127.0.0.1:${port}`)))
  await app.choose('claude', { network: 'acme.calc/vpn' })
  const start = (pane: string) => app.launch(pane, 'claude', app.project)
  const [first, second] = await Promise.all([start('p'), start('q')])
  expect(first.env.HTTPS_PROXY).toMatch(/^http:\/\/127\.0\.0\.1:2\d{4}$/)
  expect([second.env.HTTPS_PROXY, second.settingsEnv.HTTPS_PROXY]).toEqual(Array(2).fill(first.env.HTTPS_PROXY))

  proxy.close()
  await app.call('networkProviders.register', register('127.0.0.1:9'))
  expect((await start('r')).refuse).toContain('VPN-туннель недоступен')
  await app.call('networkProviders.register', { ...register(''), config: 'https://vpn.test/list?key=1' })
  expect((await start('r')).refuse).toContain('Нужна одна готовая VPN-конфигурация')
})

test('the user decides about the sessions before their extension is switched off', async () => {
  const app = await open()
  await app.launch('pane-a', 'claude', app.project)
  await app.planProgram({ key: 'chat:c1', cwd: app.project, root: app.project, engine: 'claude' })
  app.desktop.dialogs.answer.button = () => 0
  await expect(app.control('disable')).rejects.toThrow('Выключение отменено')
  expect(app.desktop.dialogs.boxes.at(-1)!.detail).toContain('Терминал «Панель pane-a»\nЧат «Беседа c1»\n')
  expect([app.terminals.kill, app.endChat].map((end) => end.mock.calls)).toEqual([[], []])
  app.desktop.dialogs.answer.button = () => 1
  await app.control('disable')
  expect([app.terminals.kill, app.endChat].map((end) => end.mock.calls)).toEqual([[['pane-a']], [['c1']]])
})

test('nobody is asked about chats and tasks that have ended, and their tokens are worth nothing', async () => {
  const app = await open()
  const plan = async (key: string) => {
    const { mcpServers } = await app.planProgram({ key, cwd: app.project, root: app.project, engine: 'claude' })
    return mcpServers!.yelto_extensions!.url as string
  }
  const chat = await plan('chat:c')
  const task = await plan('executor:t:claude')
  app.release('chat:c')
  await vi.waitFor(() => expect(connect(chat)).rejects.toThrow('неверный токен'))
  app.isTaskAtWork.mockReturnValue(false)
  const asked = app.desktop.dialogs.boxes.length
  await app.control('restart')
  expect(app.desktop.dialogs.boxes).toHaveLength(asked)
  await expect(connect(task)).rejects.toThrow('неверный токен')
})

test('a pane that outlives the application keeps its tools, and its extension is not switched off unasked', async () => {
  const app = await open()
  const kept = urlIn((await app.launch('pane-a', 'claude', app.project)).mcpServers)
  const gone = urlIn((await app.launch('pane-b', 'claude', app.project)).mcpServers)
  await app.close()

  const next = startSessions(app.manager, ['pane-a'])
  await next.start[0]!.run()
  expect(next.terminals.notePane).not.toHaveBeenCalled()
  expect((await (await connect(kept)).listTools()).tools).toHaveLength(1)
  await expect(connect(gone)).rejects.toThrow('неверный токен')
  app.desktop.dialogs.answer.button = () => 0
  await expect(next.stopDependents('acme.calc')).rejects.toThrow('Выключение отменено')
})

test('a task that is planned anew while its agent works leaves that its tools', async () => {
  const app = await open()
  const plan = async (key: string) => {
    const { mcpServers } = await app.planProgram({ key, cwd: app.project, root: app.project, engine: 'claude' })
    return mcpServers!.yelto_extensions!.url as string
  }
  // The roles of a team ask together.
  const [url = '', another] = await Promise.all([plan('executor:t:claude'), plan('executor:t:claude')])
  expect(another).toBe(url)
  const client = await connect(url)
  expect(await plan('executor:t:claude')).toBe(url)
  expect((await client.listTools()).tools).toHaveLength(1)
  // Of a chat the program of before has ended.
  expect(await plan('chat:c')).not.toBe(await plan('chat:c'))
})

test.each([
  ['{"records": {}, "selections": [{"root": "/app", "engine": "claude", "net', /не читается.*registry\.json/s],
  ['{"records": {oops}, "selections": []}', undefined],
])('where the choices of %s are unknown no agent takes another way out', async (text, refusal) => {
  mkdirSync(join(folder, 'extensions'))
  writeFileSync(join(folder, 'extensions/registry.json'), text)
  const { launch, planProgram } = startSessions(new Error('not JSON'))
  const expected = refusal ? expect.stringMatching(refusal) : undefined
  expect((await launch('p', 'claude', folder)).refuse).toEqual(expected)
  const chat = { key: 'chat:c', cwd: folder, root: folder, engine: 'codex' } as const
  expect((await planProgram(chat)).block).toEqual(expected)
})
