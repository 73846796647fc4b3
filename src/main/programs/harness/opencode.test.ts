import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import Database from 'better-sqlite3'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import type { Keychain } from '#desktop'
import { NOT_SERVED } from '#shared/programs/harness'
import { createOpenCodeConnection } from './opencode-connection.ts'
import { opencodePaneEnv } from './opencode-env.ts'
import { type OpencodePost, opencodeVerdict } from './opencode-verdict.ts'
import script from './scripts/opencode-status.js?raw'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'opencode-'))
  vi.stubEnv('YELTO_DATA_DIR', folder)
  vi.stubEnv('YELTO_PROFILE', 'default')
})

const SERVER = { type: 'remote', url: 'u', timeout: 960_000 }

describe('the environment of a pane', () => {
  const paneEnv = (options: Partial<Parameters<typeof opencodePaneEnv>[0]>) =>
    opencodePaneEnv({ legacy: false, baseEnv: {}, ...options })
  /** The configuration that the pane gets, without our plugin. */
  function configOf(options: Parameters<typeof paneEnv>[0]) {
    const { plugin: _ours, ...config } = JSON.parse(paneEnv(options).OPENCODE_CONFIG_CONTENT ?? '{}')
    return config
  }

  it('names the plugin beside those of the user, and never another configuration folder', () => {
    const ours = join(folder, 'opencode', 'yelto-status')
    const first = paneEnv({ sessionId: 'ses_12345678', baseEnv: { OPENCODE_CONFIG_CONTENT: '{"plugin":["own"]}' } })
    expect(first).toEqual({
      OPENCODE_CONFIG_CONTENT: JSON.stringify({ plugin: ['own', ours] }),
      YELTO_OC_OWNER: expect.any(String),
      YELTO_OC_SESSION: 'ses_12345678',
    })
    expect(existsSync(join(ours, 'index.js'))).toBe(true)
    const nested = paneEnv({ baseEnv: { ...first, OPENCODE_CONFIG_DIR: '/own' } })
    expect(nested.OPENCODE_CONFIG_CONTENT).toBe(first.OPENCODE_CONFIG_CONTENT)
    expect(nested.YELTO_OC_OWNER).not.toBe(first.YELTO_OC_OWNER)
    const old = paneEnv({ legacy: true, sessionId: 'ses_12345678' })
    expect(old).toEqual({
      OPENCODE_CONFIG_CONTENT: JSON.stringify({ plugin: [ours] }),
      YELTO_OC_OWNER: expect.any(String),
      npm_config_fetch_retry_mintimeout: '1000',
      npm_config_fetch_retry_maxtimeout: '2000',
    })
  })

  it('reads a configuration with comments and last commas, and leaves an unreadable one as it is', () => {
    const given = (OPENCODE_CONFIG_CONTENT: string) =>
      configOf({ model: 'opencode/m', baseEnv: { OPENCODE_CONFIG_CONTENT } })
    const commented = '{ /* "at" work */ "url": "http://a/*b*/\\",]", // mine\n "list": [1, ], }'
    expect(given(commented)).toEqual({ url: 'http://a/*b*/",]', list: [1], model: 'opencode/m' })
    expect(given('{ "port": {env:PORT} }')).toEqual({})
  })

  it('starts the user’s own servers outside of a project that is not trusted', () => {
    const file = (name: string, mcp: object) => {
      mkdirSync(join(folder, 'opencode'), { recursive: true })
      writeFileSync(join(folder, 'opencode', name), JSON.stringify({ mcp }))
    }
    const local = { type: 'local', command: ['npx', 'own'] }
    file('opencode.json', {
      memory: { ...local, environment: { KEY: '{file:./key}' } },
      off: { ...local, enabled: false },
      placed: { ...local, cwd: folder },
      web: { type: 'remote', url: 'u' },
    })
    file('opencode.jsonc', { servers: { second: local } }) // the form of 2.x
    const baseEnv = { XDG_CONFIG_HOME: folder }
    const env = paneEnv({ elsewhere: '/elsewhere', baseEnv })
    const own = { ...local, cwd: '/elsewhere', enabled: true }
    expect(JSON.parse(env.OPENCODE_CONFIG_CONTENT!).mcp).toEqual({
      memory: { ...own, environment: { KEY: `{file:${join(folder, 'opencode/key')}}` } },
      second: own,
    })
    expect(configOf({ baseEnv })).toEqual({})
  })

  it('lists the model router among the only providers that the user wants to see', () => {
    mkdirSync(join(folder, 'opencode'))
    writeFileSync(join(folder, 'opencode/opencode.json'), '{"enabled_providers":["openai"]}')
    const given = (provider: object) =>
      configOf({ baseEnv: { XDG_CONFIG_HOME: folder, OPENCODE_CONFIG_CONTENT: JSON.stringify({ provider }) } })
    expect(given({ 'yelto-router': {} }).enabled_providers).toEqual(['openai', 'yelto-router'])
    expect(given({}).enabled_providers).toBeUndefined()
  })

  const LOGINS = 'profiles/work/xdg-data/opencode/auth.json'
  it.each([
    ['default', 'opencode/opencode.json', '{"model":"openai/m"}', undefined, false],
    ['work', 'opencode/opencode.json', '{"model":"openai/m"}', '1', true],
    ['work', 'opencode/opencode.json', '{}', '1', true],
    ['work', 'opencode/opencode.jsonc', '{"model":"opencode/m"} // free', undefined, false],
    ['work', LOGINS, '{"opencode":{"type":"api"}}', '1', false],
  ])("the vendor's models in the profile %s with %s: %s", async (profile, file, text, freeOff, unlisted) => {
    mkdirSync(dirname(join(folder, file)), { recursive: true })
    writeFileSync(join(folder, file), text)
    vi.stubEnv('YELTO_PROFILE', profile)
    vi.resetModules() // a process keeps its first profile
    const fresh = await import('./opencode-env.ts')
    const env = fresh.opencodePaneEnv({ legacy: false, baseEnv: { XDG_CONFIG_HOME: folder } })
    expect(env.OPENCODE_DISABLE_FREE_MODELS).toBe(freeOff)
    expect(env.OPENCODE_CONFIG_CONTENT?.includes('"opencode":{"whitelist":[]}')).toBe(unlisted)
    // Only OpenCode itself has its data elsewhere, and not what its agent runs.
    const isElsewhere = profile === 'work'
    expect(env.YELTO_OC_COMMAND_ENV).toBe(isElsewhere ? '{"XDG_DATA_HOME":null}' : undefined)
    expect(env.OPENCODE_CONFIG_CONTENT?.includes('yelto-commands')).toBe(isElsewhere)
  })

  it.each<[string, string, object, boolean]>([
    ['is there no longer', 'yelto-router', {}, true],
    ['serves the pane', 'yelto-router', { 'yelto-router': {} }, false],
    ['had no part in it', 'opencode', {}, false],
  ])('a conversation does not go from the model router, which %s, to the vendor', (_, providerID, provider, hidden) => {
    mkdirSync(join(folder, 'opencode'), { recursive: true })
    const store = new Database(join(folder, 'opencode/opencode.db'))
    store.exec('CREATE TABLE session (id TEXT, model TEXT)')
    store.prepare("INSERT INTO session VALUES ('ses_1', ?)").run(JSON.stringify({ id: 'm', providerID }))
    store.close()
    const baseEnv = { XDG_DATA_HOME: folder, OPENCODE_CONFIG_CONTENT: JSON.stringify({ provider }) }
    const env = paneEnv({ sessionId: 'ses_1', baseEnv })
    expect(env.OPENCODE_CONFIG_CONTENT?.includes('"opencode":{"whitelist":[]}')).toBe(hidden)
    // 2.x does not change the model of a conversation, but the user may.
    expect(env.OPENCODE_DISABLE_FREE_MODELS).toBeUndefined()
  })

  it.each([
    [
      '{"mcp":{"a":1},"x":2}',
      ' p/m/v2 ',
      {
        mcp: { a: 1, 'yelto-browser': SERVER },
        x: 2,
        model: 'p/m/v2',
        provider: { opencode: { whitelist: [] } },
      },
    ],
    [' ', 'nomodel', { mcp: { 'yelto-browser': SERVER } }],
    ['{"instructions":["own.md"]}', '', { instructions: ['own.md', '/pane.txt'], mcp: { 'yelto-browser': SERVER } }],
    ['{"model":"yelto-router/a"}', 'p/m', { model: 'yelto-router/a', mcp: { 'yelto-browser': SERVER } }],
  ])('adds browser tools and model to the configuration %s', (OPENCODE_CONFIG_CONTENT, model, config) => {
    const instructions = 'instructions' in config ? '/pane.txt' : undefined
    expect(configOf({ browserUrl: 'u', model, instructions, baseEnv: { OPENCODE_CONFIG_CONTENT } })).toEqual(config)
  })
})

it.each<[OpencodePost, ReturnType<typeof opencodeVerdict>]>([
  [{ event: 'session.switched', sessionID: 'a' }, undefined],
  [{ event: 'session.renamed', title: ' ' }, undefined],
  [
    { event: 'session.execution.succeeded', sessionID: 'a', eventId: 'e', text: ' x ' },
    { kind: 'done', id: 'a:e', text: 'x' },
  ],
  [{ event: 'session.execution.succeeded', text: ' ' }, { kind: 'silent' }],
  [{ event: 'form.replied' }, { kind: 'working', started: false }],
  [
    { event: 'permission.asked', message: 7 },
    { kind: 'waiting', message: '' },
  ],
  [
    { event: 'session.execution.failed', errorType: 'provider.timeout', message: 'm' },
    { kind: 'failed', net: 'unreachable', message: 'm' },
  ],
  [
    { event: 'session.execution.failed', errorType: 'provider.quota' },
    { kind: 'failed', error: 'Кончилась квота провайдера', message: '', limit: true },
  ],
  [
    { event: 'session.execution.failed', errorType: 'provider.auth', message: 'Request not allowed' },
    { kind: 'failed', error: NOT_SERVED, message: 'Request not allowed' },
  ],
  [
    { event: 'session.execution.failed', errorType: 'x' },
    { kind: 'failed', error: 'Ход OpenCode упал', message: '' },
  ],
  [{ event: 'session.execution.failed', errorType: 'aborted' }, { kind: 'aborted' }],
])('reads the post %j', (post, verdict) => {
  expect(opencodeVerdict(post)).toEqual(verdict)
})

describe('the model connection', () => {
  const flip = (bytes: Uint8Array) => bytes.map((byte) => byte ^ 0x5a)
  const keychain: Keychain & { open: boolean } = {
    open: true,
    available: () => keychain.open,
    encrypt: (text) => flip(Buffer.from(text)),
    decrypt: (sealed) => Buffer.from(flip(sealed)).toString(),
  }
  let keysSettled: () => Promise<unknown> = async () => {}
  const create = () => createOpenCodeConnection({ folder, keychain, keysSettled: () => keysSettled() })
  const file = () => join(folder, 'opencode-connection.json')
  const remote = { provider: 'openai', apiKey: 'sk-1', model: 'gpt-5', baseUrl: 'https://api.test/v1/' }

  it('keeps a sealed key for the address that it was entered for', async () => {
    const connection = create()
    expect(await connection.saveOpenCodeConnection(remote)).toEqual({
      provider: 'openai',
      configured: true,
      model: 'gpt-5',
      baseUrl: 'https://api.test/v1',
      protocol: 'chat-completions',
    })
    const text = readFileSync(file(), 'utf8')
    expect(text).not.toContain('sk-1')
    expect(await connection.openCodeConnectionEnvReady()).toMatchObject({
      env: { YELTO_OPENCODE_API_KEY: 'sk-1', YELTO_OPENCODE_BASE_URL: 'https://api.test/v1' },
      model: 'openai/gpt-5',
    })
    writeFileSync(file(), text.replace('api.test', 'evil.test'))
    expect(() => connection.openCodeConnectionEnv()).toThrow('Адрес подключения изменён вне настроек')
    await connection.removeOpenCodeConnection()
    expect((await connection.removeOpenCodeConnection()).configured).toBe(false)
    expect(() => connection.openCodeConnectionEnv()).toThrow('Подключите API')
  })

  it.each([
    [null, 'Проверьте параметры подключения'],
    [{ ...remote, apiKey: 'a\nb' }, 'Проверьте провайдера и API-ключ'],
    [{ ...remote, provider: 'toString' }, 'Проверьте провайдера и API-ключ'],
    [{ ...remote, baseUrl: 'http://api.test' }, 'Для удалённого API требуется HTTPS'],
    [{ ...remote, baseUrl: 'https://a:b@api.test' }, 'URL должен быть без пароля'],
    [{ ...remote, baseUrl: 'api' }, 'Некорректный базовый URL'],
    [{ ...remote, provider: 'compatible', baseUrl: '' }, 'Укажите базовый URL сервера моделей'],
    [{ ...remote, apiKey: '' }, 'Укажите API-ключ'],
    [{ ...remote, protocol: 'x' }, 'Неизвестный протокол API'],
    [{ ...remote, model: '-m' }, 'Укажите идентификатор модели провайдера'],
    [{ router: true, model: 'm' }, 'Yelto Router ещё не запущен в приложении'],
  ])('refuses %j', async (input, reason) => {
    await expect(create().saveOpenCodeConnection(input)).rejects.toThrow(reason)
    expect(existsSync(file())).toBe(false)
  })

  it('gives the later of two changes the last word', async () => {
    const connection = create()
    const changed = vi.fn()
    connection.on('changed', changed)
    await Promise.all([connection.saveOpenCodeConnection(remote), connection.removeOpenCodeConnection()])
    expect(existsSync(file())).toBe(false)
    expect(changed).toHaveBeenCalledTimes(2)
  })

  it('waits for its key while the key ring asks for its password', async () => {
    const connection = create()
    await connection.saveOpenCodeConnection(remote)
    keychain.open = false
    keysSettled = async () => {
      keychain.open = true
    }
    expect((await connection.openCodeConnectionEnvReady()).env).toMatchObject({ YELTO_OPENCODE_API_KEY: 'sk-1' })
  })

  it('asks for the key again when the system’s key ring is a new one', async () => {
    const connection = create()
    await connection.saveOpenCodeConnection(remote)
    vi.spyOn(keychain, 'decrypt').mockImplementationOnce(() => {
      throw new Error('Unsupported state or unable to authenticate data')
    })
    await expect(connection.openCodeConnectionEnvReady()).rejects.toThrow(/не расшифрован.* Введите ключ заново/)
  })

  it('writes no key without a keychain', async () => {
    keychain.open = false
    await expect(create().saveOpenCodeConnection(remote)).rejects.toThrow('API-ключ не сохранён')
    keychain.open = true
    expect(existsSync(file())).toBe(false)
  })

  it('needs no key for a local server and takes the router’s present address', async () => {
    const connection = create()
    keychain.open = false
    await connection.saveOpenCodeConnection({ provider: 'ollama', apiKey: '', model: 'qwen3:8b' })
    expect(connection.openCodeConnectionEnv().env.YELTO_OPENCODE_BASE_URL).toBe('http://127.0.0.1:11434/v1')
    keychain.open = true

    let [token, port] = ['', 5000]
    connection.setOpenCodeRouterSource({
      key: () => token,
      ensure: async () => (token = 'bridge'),
      baseUrl: () => `http://127.0.0.1:${port}/v1`,
      limitsOf: () => ({ context: 90_000, output: 8192 }),
    })
    expect((await connection.saveOpenCodeConnection({ router: true, model: 'auto' })).router).toBe(true)
    ;[token, port] = ['', 6000]
    expect(() => connection.openCodeConnectionEnv()).toThrow('Ключ Yelto Router ещё не получен')
    expect((await connection.openCodeConnectionEnvReady()).env).toMatchObject({
      YELTO_OPENCODE_API_KEY: 'bridge',
      YELTO_OPENCODE_BASE_URL: 'http://127.0.0.1:6000/v1',
      YELTO_OPENCODE_PROVIDER: 'compatible',
    })
  })

  it('still reads the first form of the file, and no damaged one', () => {
    const put = (record: object) => writeFileSync(file(), JSON.stringify(record))
    const ciphertext = Buffer.from(keychain.encrypt('sk-old')).toString('base64')
    const old = { version: 1, provider: 'openai', model: 'm', ciphertext, baseUrl: 'https://x.test' }
    put(old)
    expect(create().openCodeConnectionEnv().env).toMatchObject({
      YELTO_OPENCODE_API_KEY: 'sk-old',
      YELTO_OPENCODE_BASE_URL: '',
    })
    for (const damage of [{ provider: 'ollama' }, { version: 3 }, { ciphertext: 1 }, { source: 'yelto-router' }]) {
      put({ ...old, ...damage })
      expect(() => create().openCodeConnectionView()).toThrow('Повреждено подключение OpenCode')
    }
  })
})

/** The plugin in a pane, and what it reports. */
async function loadPlugin() {
  vi.stubEnv('YELTO_PANE_ID', 'p1')
  vi.stubEnv('YELTO_OC_OWNER', 'o')
  vi.stubEnv('YELTO_CONTROL_FILE', join(folder, 'control.json'))
  writeFileSync(join(folder, 'control.json'), '{"port":1,"token":"t"}')
  const post = vi.fn((_url: string, _request: { body: string }) => Promise.resolve())
  vi.stubGlobal('fetch', post)
  onTestFinished(() => void vi.unstubAllGlobals())
  const { default: plugin } = await import(`data:text/javascript,${encodeURIComponent(script)}`)
  return { plugin, posts: () => post.mock.calls.map(([_url, { body }]) => JSON.parse(body)) }
}

/** As OpenCode 1.x loads it; `parents` has the sessions of helpers from before its start. */
async function startPlugin(parents: Record<string, string> = {}) {
  const { plugin, posts } = await loadPlugin()
  const get = async ({ path: { id = '' } }) => ({ data: { id, parentID: parents[id] } })
  const { event } = await plugin.server({ client: { session: { get } } })
  return {
    tell: (type: string, properties: object): Promise<void> => event({ event: { type, properties } }),
    posts,
    lastPost: () => posts().at(-1),
  }
}

describe('the pictures that the human sends', () => {
  beforeEach(() => vi.stubEnv('YELTO_PICTURES', ['/y/pasted', '/y/shots'].join(delimiter)))

  const sent = { '/y/pasted/*': 'allow', '/y/shots/*': 'allow' }
  it.each([
    [undefined, { external_directory: sent }],
    ['ask', { '*': 'ask', external_directory: sent }],
    [{ '*': 'deny' }, { '*': 'deny' }],
    [{ external_directory: 'deny' }, { external_directory: 'deny' }],
    // The last rule that fits counts.
    [
      { external_directory: { '/y/*': 'deny', '*': 'ask' }, '*': 'ask' },
      { external_directory: { '*': 'ask', ...sent, '/y/*': 'deny' }, '*': 'ask' },
    ],
  ])('may be read in 1.x as far as the human has not forbidden it: %j', async (permission, expected) => {
    const { plugin } = await loadPlugin()
    const config = { permission }
    const hooks = await plugin.server({ client: {} })
    await hooks.config(config)
    expect(JSON.stringify(config.permission)).toBe(JSON.stringify(expected))
  })

  it('may be read in 2.x, and nothing else unless it was allowed', async () => {
    const { plugin } = await loadPlugin()
    const hook = vi.fn(async (_name: string, _evaluate: (asked: object) => void) => {})
    await plugin.setup({ permission: { hook }, event: { async *subscribe() {} } })
    const effectOf = (action: string, effect: string, ...resources: string[]) => {
      const asked = { action, effect, resources }
      hook.mock.lastCall?.[1](asked)
      return asked.effect
    }
    expect([
      effectOf('external_directory', 'ask', '/y/shots/*'),
      effectOf('external_directory', 'deny', '/y/shots/*'),
      effectOf('external_directory', 'ask', '/y/shots/*', '/y/*'),
      effectOf('edit', 'ask', '/y/shots/*'),
    ]).toEqual(['allow', 'deny', 'ask', 'ask'])
  })
})

it('reports from a 2.x that lets nobody change the environment of its commands', async () => {
  const { plugin, posts } = await loadPlugin()
  async function* subscribe() {
    yield { type: 'session.execution.started', data: { sessionID: 'ses_1' } }
  }
  await plugin.setup({ session: { get: async () => ({}) }, event: { subscribe } })
  await vi.waitFor(() => expect(posts().at(-1)).toMatchObject({ event: 'session.execution.started' }))
})

it.each([
  ['a declined permission', ['permission.asked', 'permission.replied'], 'session.execution.interrupted'],
  ['a declined question', ['form.created', 'form.cancelled'], 'session.execution.interrupted'],
  ['the end of OpenCode', ['permission.asked'], 'permission.asked'],
  [
    'the end of OpenCode, after a question that was declined in words',
    ['permission.asked', 'permission.replied', 'session.step.started'],
    'permission.replied',
  ],
])(
  '2.x gives one reason for both: of a turn that is broken off by %s, the last news is right',
  async (_, course, last) => {
    const { plugin, posts } = await loadPlugin()
    const told = ['session.execution.started', ...course, 'session.execution.interrupted', 'session.renamed']
    async function* subscribe() {
      for (const type of told) {
        const reply = type === 'permission.replied' && 'reject'
        yield { type, data: { sessionID: 'ses_1', id: 'q', reply, reason: 'shutdown', title: 'the last event' } }
      }
    }
    await plugin.setup({ session: { get: async () => ({}) }, event: { subscribe } })
    await vi.waitFor(() => expect(posts().at(-1)).toMatchObject({ event: 'session.renamed' }))
    expect(posts().at(-2)).toMatchObject({ event: last })
  },
)

it('takes a helper with which an agent goes on after a restart for no conversation of the pane', async () => {
  const { tell, posts } = await startPlugin({ ses_helper: 'ses_1' })
  for (const sessionID of ['ses_1', 'ses_helper']) await tell('session.status', { sessionID, status: { type: 'busy' } })
  await tell('session.status', { sessionID: 'ses_helper', status: { type: 'idle' } })
  expect(posts().map(({ event, sessionID }) => [event, sessionID])).toEqual([
    ['ready', ''],
    ['session.switched', 'ses_1'],
    ['session.execution.started', 'ses_1'],
  ])
})

it('tells the last words of a turn of 1.x, but not those to which a conversation was made shorter', async () => {
  const { tell, lastPost } = await startPlugin()
  const sessionID = 'ses_1'
  async function turn(summary?: true) {
    const part = { type: 'text', text: 'Готово', messageID: `m${summary}`, sessionID, time: { end: 1 } }
    await tell('session.status', { sessionID, status: { type: 'busy' } })
    await tell('message.updated', { info: { role: 'assistant', id: part.messageID, summary } })
    await tell('message.part.updated', { part })
    await tell('session.status', { sessionID, status: { type: 'idle' } })
    return lastPost()
  }
  expect(await turn()).toMatchObject({ status: 'idle', text: 'Готово' })
  expect(await turn(true)).toMatchObject({ status: 'idle', text: '' })
})

it.each([true, false])(
  'a turn of 1.x that was too long for the model has succeeded once it was made shorter: %s',
  async (isShorter) => {
    const { tell, lastPost } = await startPlugin()
    const sessionID = 'ses_1'
    await tell('session.status', { sessionID, status: { type: 'busy' } })
    await tell('session.error', { sessionID, error: { name: 'ContextOverflowError', data: { message: 'm' } } })
    if (isShorter) await tell('session.compacted', { sessionID })
    await tell('session.status', { sessionID, status: { type: 'idle' } })
    expect(lastPost()).toMatchObject({ event: `session.execution.${isShorter ? 'succeeded' : 'failed'}` })
  },
)

it.each([
  ['APIError', { message: 'Cannot connect to API: ECONNREFUSED', isRetryable: true }, { net: 'unreachable' }],
  ['UnknownError', { message: 'getaddrinfo ENOTFOUND api.test' }, { net: 'unreachable' }],
  ['APIError', { message: 'Service Unavailable', statusCode: 503, isRetryable: true }, { net: 'mid-stream' }],
  ['APIError', { message: 'Bad Request', statusCode: 400, isRetryable: false }, { error: 'OpenCode: Bad Request' }],
  ['UnknownError', { message: 'Model not found' }, { error: 'OpenCode: Model not found' }],
])('a turn of 1.x is tried again when the connection or the service failed: %s %j', async (name, data, verdict) => {
  const { tell, lastPost } = await startPlugin()
  const sessionID = 'ses_1'
  await tell('session.status', { sessionID, status: { type: 'busy' } })
  await tell('session.error', { sessionID, error: { name, data } })
  await tell('session.status', { sessionID, status: { type: 'idle' } })
  expect(opencodeVerdict(lastPost())).toMatchObject({ kind: 'failed', ...verdict })
})

it.each([
  ['waits for the reset of a limit', 'До 17:00', [4, 10_800, 3600], true],
  ['asks every half minute until the reset', 'The usage limit has been reached', Array(40).fill(30), true],
  ['asks a service that fails for long', 'Provider is overloaded', Array(40).fill(30), false],
])('a turn of 1.x that %s counts as failed at most once before the model answers', async (...row) => {
  const [, message, waits, fails] = row
  const { tell, posts } = await startPlugin()
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const sessionID = 'ses_1'
  const status = (type: string, next = 0) =>
    tell('session.status', { sessionID, status: { type, attempt: 1, message, next } })
  for (const seconds of waits) {
    await status('busy')
    await status('retry', Date.now() + seconds * 1000)
    vi.setSystemTime(Date.now() + seconds * 1000)
  }
  await status('busy')
  await tell('message.part.updated', { part: { type: 'step-start', sessionID } })
  await status('idle')
  const working = { kind: 'working', started: true }
  const failed = { kind: 'failed', error: 'Лимит запросов провайдера', message, limit: true }
  expect(posts().slice(2).map(opencodeVerdict)).toEqual([
    working,
    ...(fails ? [failed, working] : []),
    { kind: 'silent' },
  ])
})

it('tells the answer of a turn of 1.x before that to a prompt which has waited behind it', async () => {
  const { tell, lastPost } = await startPlugin()
  const sessionID = 'ses_1'
  async function step(id: string, parentID: string, text: string, finish: string) {
    const info = { role: 'assistant', id, parentID, sessionID }
    await tell('message.updated', { info })
    const told = lastPost()
    await tell('message.part.updated', { part: { type: 'text', text, messageID: id, sessionID, time: { end: 1 } } })
    await tell('message.updated', { info: { ...info, finish } })
    return told
  }
  await tell('session.status', { sessionID, status: { type: 'busy' } })
  await step('a1', 'p1', 'Смотрю', 'tool-calls')
  expect(await step('a2', 'p2', 'Сделано', 'stop')).toMatchObject({ event: 'session.execution.started' })
  expect(await step('a3', 'p3', 'Ещё ответ', 'stop')).toMatchObject({ event: 'session.answered', text: 'Сделано' })
  await tell('session.status', { sessionID, status: { type: 'idle' } })
  expect(lastPost()).toMatchObject({ event: 'session.execution.succeeded', text: 'Ещё ответ' })
})

it('goes on waiting while another question of OpenCode is open', async () => {
  const { tell, lastPost } = await startPlugin()
  const sessionID = 'ses_1'
  await tell('permission.asked', { sessionID, id: 'a', permission: 'bash', patterns: ['ls'] })
  await tell('question.asked', { sessionID, id: 'b', questions: [{ question: 'Удалить базу?' }] })
  await tell('permission.replied', { sessionID, requestID: 'a', reply: 'once' })
  expect(lastPost()).toMatchObject({ event: 'form.created', status: 'waiting', message: 'Удалить базу?' })
  await tell('question.replied', { sessionID, requestID: 'b' })
  expect(lastPost()).toMatchObject({ event: 'form.replied', status: 'working' })
})

it.each<[string, string[], string[]]>([
  ['the first one ends', ['a busy', 'b busy', 'a idle', 'b idle'], ['working', 'working', 'answered a', 'done b']],
  ['the second one ends', ['a busy', 'b busy', 'b idle', 'a idle'], ['working', 'working', 'answered b', 'done a']],
  [
    'the first one asks',
    ['a busy', 'a asks', 'b busy', 'b idle'],
    ['working', 'waiting a', 'working', 'waiting a', 'answered b', 'waiting a'],
  ],
  [
    'a helper of the first one asks, which is then deleted',
    ['a busy', 'helper asks', 'b busy', 'a deleted', 'b idle'],
    ['working', 'waiting helper', 'working', 'waiting helper', 'working', 'done b'],
  ],
])(
  'of two conversations at work in a pane %s: it is free only after both, and no question is lost',
  async (_, course, told) => {
    const { tell, posts } = await startPlugin()
    await tell('session.created', { info: { id: 'helper', parentID: 'a' } })
    for (const step of course) {
      const [sessionID = '', does = ''] = step.split(' ')
      const part = { type: 'text', text: sessionID, sessionID, time: { end: 1 } }
      if (does === 'idle') await tell('message.part.updated', { part })
      if (does === 'asks') await tell('permission.asked', { sessionID, id: 'q', permission: sessionID })
      else if (does === 'deleted') await tell('session.deleted', { info: { id: sessionID } })
      else await tell('session.status', { sessionID, status: { type: does } })
    }
    const verdicts = posts().flatMap((post) => opencodeVerdict(post) ?? [])
    const inWords = verdicts.map((verdict) => {
      const { kind, text, message } = { text: '', message: '', ...verdict }
      return `${kind} ${text}${message}`.trim()
    })
    expect(inWords).toEqual(['ready', ...told])
  },
)
