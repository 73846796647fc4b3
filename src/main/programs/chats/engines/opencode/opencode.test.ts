import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { homedir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { loopbackPorts, yeltoPath } from '#main/base/platform'
import { platform } from '#shared/platform'
import { REFUSED } from '#shared/programs/chats'
import { OPENCODE_CONNECTION, until, withStandIns } from '../test-chat.ts'
import { managedOpenCodeBinary } from './component.ts'
import { managedHome, managedProviderConfig } from './environment.ts'
import { outcomeOf } from './errors.ts'
import { leftoversIn } from './leftovers.ts'
import { withModelFacts } from './model-facts.ts'
import { actionOf, isAllowed, permissionAsked } from './requests.ts'
import { createTurnReader } from './turn-reader.ts'

const standIns = withStandIns()
const prompts = () => standIns.sent('opencode').flatMap(({ path, body }) => (path.endsWith('/message') ? [body] : []))

test('after the stream broke a turn must be stopped, and the next one hears its requests again', async () => {
  const chat = standIns.open('opencode')
  await chat.send('скажи начал; оборви; думай 600')
  await until(() => chat.view().status === 'needs_you')
  expect(chat.view().statusDetail).toBe('Поток OpenCode прерван. Остановите задание перед повторной отправкой.')
  await expect(chat.engine.send({ turnId: 'refused', text: 'ещё' })).rejects.toThrow(
    'Результат предыдущего задания неизвестен. Сначала остановите его',
  )
  await chat.engine.stop()
  expect(await chat.ended()).toMatchObject({ status: 'stopped' })
  expect(await chat.card('спроси ls')).toMatchObject({ toolName: 'bash', detail: 'ls' })
  expect(standIns.runs('opencode')).toHaveLength(1)
})

test('without the stream the answer ends the turn', async () => {
  const chat = standIns.open('opencode')
  expect(await chat.turn('оборви; ответь 42')).toMatchObject({ status: 'ok', text: '42' })
})

test.each(['обрежь length', 'оборви; обрежь length'])(
  'an answer that was cut off is no finished one: %s',
  async (how) => {
    const end = await standIns.open('opencode').turn(`${how}; ответь Во-первых`)
    expect(end).toMatchObject({ status: 'error', error: expect.stringContaining('оборвался'), text: 'Во-первых' })
  },
)

test('a stop ends the doubt after a break between turns', async () => {
  const chat = standIns.open('opencode')
  await chat.turn('привет')
  process.kill(standIns.runs('opencode')[0]!.pid, 'SIGUSR2')
  await until(() => chat.view().status === 'needs_you')
  await chat.engine.stop()
  expect(chat.view().status).toBe('idle')
  expect(await chat.turn('ответь 43')).toMatchObject({ status: 'ok', text: '43' })
})

test('a server that does not stop the turn is killed, and the next turn gets another', async () => {
  const chat = standIns.open('opencode')
  await chat.send('упрись; скажи начал; думай 600')
  await until(() => chat.all('text.delta').length > 0)
  await chat.engine.stop()
  expect(await chat.ended()).toMatchObject({ status: 'stopped' })
  expect(await chat.turn('ответь 43')).toMatchObject({ status: 'ok', text: '43' })
  expect(standIns.runs('opencode')).toHaveLength(2)
})

test('a request that is refused for long ends the turn, and a short refusal does not', async () => {
  const chat = standIns.open('opencode')
  expect(await chat.turn('откажи 0.1; ответь 42')).toMatchObject({ status: 'ok', text: '42' })
  expect(chat.all('error')).toMatchObject([{ message: expect.stringMatching(/Quota — OpenCode повторяет запрос/) }])
  expect(await chat.turn('откажи 3600')).toMatchObject({ status: 'error', error: 'Провайдер AI вернул ошибку: Quota' })
  expect(await chat.turn('ответь 43')).toMatchObject({ status: 'ok', text: '43' })
})

/** More than ten minutes, in steps that are too short for a sleep of the computer. */
const AWAKE = Array(11).fill(58_000)
test.each([
  ['of one request', 'откажи 0 2', AWAKE, 'error'],
  ['of one request, with the computer asleep between them', 'откажи 0 2', [3_600_000], 'ok'],
  ['of several requests', 'откажи 0 1', AWAKE, 'ok'],
])('refusals that lie far apart in one turn, %s', async (_of, refusal, apart, status) => {
  let now = performance.now()
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now)
  onTestFinished(() => clock.mockRestore())
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const chat = standIns.open('opencode')
  await chat.send([...apart.map(() => `${refusal}; спроси ls`), refusal, 'ответь 42'].join('; '))
  for (const [index, ms] of apart.entries()) {
    const { requestId } = await until(() => chat.all('permission.request')[index])
    now += ms
    vi.setSystemTime(Date.now() + ms)
    chat.engine.respond(requestId, { behavior: 'allow' })
  }
  expect(await chat.ended()).toMatchObject({ status })
})

test.each([
  ['переполни сожми; ответь 42', { status: 'ok', text: '42' }],
  ['переполни', { status: 'error', failure: { kind: 'context' } }],
  ['переполни сожми; скажи раз; переполни сожми; ответь 42', { status: 'ok', text: '42' }],
  // OpenCode itself never gives up.
  ['переполни сожми; переполни сожми; ответь 42', { status: 'error', failure: { kind: 'context' } }],
])(
  'a conversation that is too long for the model ends the turn only when OpenCode can’t shorten it: %s',
  async (text, end) => {
    const chat = standIns.open('opencode')
    expect(await chat.turn(text)).toMatchObject(end)
  },
)

const CUT_OFF = { name: 'MessageAbortedError' }
const TOO_LONG = { name: 'ContextOverflowError' }
const prompt = (id: string) => ({ info: { id, role: 'user', summary: { diffs: [] } }, parts: [{ type: 'text' }] })
const answer = (id: string, parentID: string, ...parts: object[]) => ({
  info: { id, role: 'assistant', parentID },
  parts,
})
const order = (id: string) => ({ info: { id, role: 'user' }, parts: [{ type: 'compaction', overflow: true }] })
const summary = (id: string, parentID: string, error?: object) => ({
  info: { id, role: 'assistant', parentID, summary: true, error, finish: error === CUT_OFF ? undefined : 'stop' },
  parts: error ? [] : [{ type: 'text' }],
})
test.each([
  [
    'an order to shorten that was stopped',
    [answer('a2', 'p1'), order('o1'), summary('s1', 'o1', CUT_OFF)],
    ['o1', 's1'],
  ],
  ['one that the application did not survive', [prompt('p2'), answer('a2', 'p2'), order('o1')], ['o1']],
  ['nothing of one that was carried out', [order('o1'), summary('s1', 'o1'), prompt('p2'), answer('a2', 'p2')], []],
  [
    'a message that alone is too long',
    [prompt('p2'), answer('a2', 'p2'), order('o1'), summary('s1', 'o1', TOO_LONG)],
    ['p2', 'a2', 'o1', 's1'],
  ],
  [
    'one that is too long also behind the summary, which stays',
    [
      ...[prompt('p2'), answer('a2', 'p2'), order('o1'), summary('s1', 'o1')],
      prompt('p3'),
      answer('a3', 'p3'),
      order('o2'),
    ],
    ['p2', 'a2', 'p3', 'a3', 'o2'],
  ],
  [
    'one for which OpenCode went on shortening until it was ended',
    [prompt('p2'), order('o1'), summary('s1', 'o1'), prompt('p3'), order('o2'), summary('s2', 'o2'), prompt('p4')],
    ['p2', 'p3', 'o2', 's2', 'p4'],
  ],
  ['nothing before an answer', [order('o1'), prompt('p2'), answer('a2', 'p2', { type: 'text' })], []],
])('after a turn that did not end well OpenCode loses %s', (_, left, lost) => {
  const before = [prompt('p1'), answer('a1', 'p1', { type: 'tool' })]
  expect(leftoversIn([...before, ...left]).map(({ id }) => id)).toEqual(lost)
})

test('what OpenCode tells its model to make the conversation shorter is no answer, and has its price', () => {
  const emit = vi.fn()
  const reader = createTurnReader('t1', emit, new Set())
  reader.acceptMessage({ id: 'm', role: 'assistant', summary: true, tokens: { input: 7 } })
  reader.acceptPart({ id: 'p', messageID: 'm', type: 'text', text: '' })
  reader.acceptDelta({ partID: 'p', field: 'text', delta: '## Goal' })
  reader.acceptPart({ id: 'p', messageID: 'm', type: 'text', text: '## Goal' })
  expect([emit.mock.calls, reader.summary()]).toMatchObject([[], { text: undefined, usage: { inputTokens: 7 } }])
})

test('the request of a helper agent reaches the human', async () => {
  const chat = standIns.open('opencode')
  const { requestId, detail } = await chat.card('поручи ls')
  chat.engine.respond(requestId, { behavior: 'allow' })
  expect([detail, (await chat.ended()).status]).toEqual(['ls', 'ok'])
})

test.each([
  ['опасно', { reply: 'reject', message: 'опасно' }],
  [REFUSED, { reply: 'reject' }],
])('a refusal with the words "%s" is sent as %j', async (message, sent) => {
  const chat = standIns.open('opencode')
  const { requestId } = await chat.card('спроси ls')
  chat.engine.respond(requestId, { behavior: 'deny', message })
  await chat.ended()
  expect(standIns.sent('opencode').find(({ path }) => path.endsWith('/reply')).body).toEqual(sent)
})

test('a prompt has the model, the instructions, attached texts and pictures', async () => {
  const chat = standIns.open('opencode', { model: 'compatible/org/first', permissionMode: 'plan' })
  const texts = ['смотри', 'заметка'].map((text) => ({ type: 'text' as const, text }))
  const scaled = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: '' } } as const
  await chat.turn('смотри', { blocks: [...texts, scaled], imagePaths: ['/a b.JPG'] })
  expect(prompts()).toEqual([
    {
      model: { providerID: 'compatible', modelID: 'org/first' },
      agent: 'plan',
      system: 'Будь краток',
      parts: [...texts, { type: 'file', mime: 'image/png', url: 'file:///a%20b.JPG' }],
    },
  ])
})

test.each([
  [
    'bypassPermissions',
    ['bash', 'edit', 'read', 'yelto_team_agent_message', 'external_directory', 'external_directory'],
  ],
  ['acceptEdits', ['edit', 'read', 'yelto_team_agent_message', 'external_directory']],
  ['plan', ['read', 'yelto_team_agent_message', 'external_directory']],
  [undefined, ['read', 'yelto_team_agent_message', 'external_directory']],
])('in the mode %s nobody is asked about %j', (permissionMode, allowed) => {
  const asked = (toolName: string, detail?: string) => ({ kind: 'tool', toolName, detail, title: '' }) as const
  const requests = [
    ...['bash', 'edit', 'read', 'yelto_team_agent_message'].map((name) => asked(name)),
    asked('external_directory', '/place/src/*'),
    asked('external_directory', '/place/src/*\n/placebo/*'),
  ]
  const config = { permissionMode, addDirs: ['/place'] }
  expect(requests.filter((request) => isAllowed(request, config)).map(({ toolName }) => toolName)).toEqual(allowed)
  expect(isAllowed({ kind: 'question', toolName: 'question', title: '' }, config)).toBe(false)
})

test.each([
  ['/p-worktrees/check-0123456789ab/test-results/*', true],
  ['/p-worktrees/other/*', false],
  ['/p/check-0123456789ab/*', false],
])('the agent of a task reads what its failed check has left without asking: %s %s', (detail, allowed) => {
  const asked = { kind: 'tool', toolName: 'external_directory', detail, title: '' } as const
  expect(isAllowed(asked, { cwd: '/p-worktrees/task' })).toBe(allowed)
})

test('an agent reads the pictures that its user sends without asking, and nothing else beside them', () => {
  const asked = (detail: string) => ({ kind: 'tool', toolName: 'external_directory', detail, title: '' }) as const
  const places = [yeltoPath('pasted', '*'), yeltoPath('shots', '*'), yeltoPath('*'), yeltoPath('shots.old', '*')]
  expect(places.map((place) => isAllowed(asked(place), { cwd: '/p' }))).toEqual([true, true, false, false])
})

test.each([
  [['src/a.ts', '.gitignore'], {}, true],
  [['.git/config'], {}, false],
  [['src/a.ts', '.OpenCode/plugin/a.js'], {}, false],
  // A patch that moves the file.
  [['a.js'], { files: [{ relativePath: '.opencode/plugin/a.js' }] }, false],
])('who may edit is asked again where programs would start by it: %j %j', (patterns, metadata, allowed) => {
  const asked = permissionAsked({ permission: 'edit', patterns, metadata })
  expect(isAllowed(asked, { permissionMode: 'acceptEdits' })).toBe(allowed)
})

test('for the session one allows every search on the web and all pages of a site, but no other site', () => {
  const action = (permission: string, asked: string) => actionOf(permissionAsked({ permission, patterns: [asked] }))
  expect(action('websearch', 'чай')).toBe(action('websearch', 'кофе'))
  const page = action('webfetch', 'https://shop.example/a')
  expect(action('webfetch', 'https://shop.example/b')).toBe(page)
  expect(action('webfetch', 'https://other.example/a')).not.toBe(page)
})

test('with full access a command runs at once', async () => {
  const chat = standIns.open('opencode', { permissionMode: 'bypassPermissions', mcpUrl: 'http://127.0.0.1:9/mcp/t' })
  expect(await chat.turn('спроси ls')).toMatchObject({ status: 'ok' })
  expect(chat.all('permission.request')).toEqual([])
  const { mcp } = JSON.parse(standIns.runs('opencode')[0]!.env.OPENCODE_CONFIG_CONTENT!)
  expect(mcp).toEqual({ yelto_team: { type: 'remote', url: 'http://127.0.0.1:9/mcp/t', oauth: false } })
})

test('a turn under way loses its full access at once', async () => {
  const chat = standIns.open('opencode', { permissionMode: 'bypassPermissions' })
  await chat.send('спроси ls; думай 1; спроси npm test')
  await until(() => chat.all('tool.finish').length > 0)
  await expect(chat.engine.setOptions({ permissionMode: 'plan' })).rejects.toThrow('остановите задание')
  await until(() => chat.all('permission.request').length > 0)
  await chat.engine.stop()
})

test.each<[name: string, data: object | undefined, error: string, kind?: string]>([
  [
    'APIError',
    { statusCode: 402, message: 'x' },
    'Провайдер AI вернул ошибку 402 (на балансе не хватает средств): x',
    'balance',
  ],
  ['APIError', { statusCode: 403 }, 'Провайдер AI вернул ошибку 403 (ключ не принят)', 'login'],
  [
    'APIError',
    { statusCode: 403, message: 'Request not allowed' },
    'Провайдер AI вернул ошибку 403 (страна не обслуживается: включите VPN или прокси): Request not allowed',
    'region',
  ],
  ['APIError', { statusCode: 400, message: 'x' }, 'Провайдер AI вернул ошибку 400: x'],
  ['APIError', {}, 'Провайдер AI вернул ошибку'],
  ['ProviderAuthError', { message: 'x' }, 'Провайдер AI отклонил ключ: x. Проверьте ключ в настройках.', 'login'],
  ['ContextOverflowError', {}, 'Контекст беседы переполнен. Начните новый чат или сожмите историю.', 'context'],
  ['Other', undefined, 'Провайдер AI не завершил задание. Проверьте подключение и лимиты.'],
])('the error %s with %j', (name, data, error, kind) => {
  expect(outcomeOf({ name, data })).toEqual({ status: 'error', error, ...(kind && { failure: { kind } }) })
})

test("the server has folders of its own, and none of the user's keys and settings", async () => {
  const foreign = ['OPENAI_API_KEY', 'GOOGLE_GENERATIVE_AI_API_KEY', 'CLAUDE_CODE_OAUTH_TOKEN', 'OPENCODE_PERMISSION']
  const given = { ...Object.fromEntries(foreign.map((name) => [name, 'чужое'])), YELTO_OPENCODE_API_KEY: 'ключ' }
  await standIns.open('opencode', { env: given, readOnly: true }).turn('привет')
  const [{ env, args } = expect.fail()] = standIns.runs('opencode')
  expect(args.join(' ')).toBe('serve --hostname 127.0.0.1 --port 0')
  expect(Object.keys(env).filter((name) => /чужое|ключ/.test(env[name]!))).toEqual(['YELTO_OPENCODE_API_KEY'])
  expect(env.XDG_DATA_HOME).toBe(standIns.path('data/managed/opencode/data'))
  expect(JSON.parse(env.OPENCODE_CONFIG_CONTENT!)).toMatchObject({
    enabled_providers: ['compatible'],
    provider: { compatible: { npm: '@ai-sdk/openai-compatible', options: { apiKey: '{env:YELTO_OPENCODE_API_KEY}' } } },
    permission: { '*': 'deny', read: 'allow' },
  })
})

test.each([
  ['a trusted project', true, ['project/part/AGENTS.md', 'project/AGENTS.md']],
  ["a stranger's project", false, []],
])(
  'in %s the model hears the instructions of the user, and the project’s if it is trusted',
  async (_, trusted, known) => {
    const files = ['project/part/AGENTS.md', 'project/AGENTS.md', 'project/CLAUDE.md', 'AGENTS.md', 'project/.git/HEAD']
    for (const file of files.map(standIns.path)) {
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, 'Только pnpm')
    }
    const env = { XDG_CONFIG_HOME: '/own' }
    await standIns.open('opencode', { cwd: standIns.path('project/part'), trusted, env }).turn('привет')
    const { instructions } = JSON.parse(standIns.runs('opencode')[0]!.env.OPENCODE_CONFIG_CONTENT!)
    expect(instructions).toEqual([...known.map((name) => realpathSync(standIns.path(name))), '/own/opencode/AGENTS.md'])
  },
)

test('the model hears what configurations name, but nothing of a project that is not trusted', async () => {
  const settings = standIns.path('settings/opencode')
  mkdirSync(settings, { recursive: true })
  writeFileSync(`${settings}/opencode.json`, JSON.stringify({ instructions: ['~/rules.md', 'docs/**/*.md'] }))
  const env = { XDG_CONFIG_HOME: standIns.path('settings') }
  for (const trusted of [false, true]) await standIns.open('opencode', { trusted, env }).turn('привет')
  const [before, after] = standIns
    .runs('opencode')
    .map((run) => JSON.parse(run.env.OPENCODE_CONFIG_CONTENT!).instructions)
  expect(before).toEqual([`${settings}/AGENTS.md`, '~/rules.md'])
  const docs = join(realpathSync(standIns.path('project')), 'docs/**/*.md')
  expect(after).toContain(relative(`${managedHome()}/config/opencode`, docs))
})

const SOME = { bash: { '*': 'allow', 'git push*': 'deny' }, read: { '~/keys/*': 'deny' } }
const ALL_BUT_READING = { '*': 'deny', read: 'allow', bash: { 'git log*': 'allow' } }
test.each<[readOnly: boolean, permission: object, rules: string[]]>([
  [false, SOME, ['* * ask', 'bash * ask', 'bash git push* deny', 'read HOME/keys/* deny', 'edit * deny']],
  [true, SOME, ['question * allow', 'read HOME/keys/* deny']],
  [
    false,
    ALL_BUT_READING,
    [
      '* * ask',
      '* * deny',
      'yelto_team_* * ask',
      'external_directory /place/* ask',
      'external_directory MANAGED/data/opencode/tool-output/* ask',
      'read * ask',
      'bash git log* ask',
      'edit * deny',
    ],
  ],
  [
    true,
    ALL_BUT_READING,
    ['read * deny', 'read * allow', 'glob * deny', 'grep * deny', 'list * deny', 'question * deny'],
  ],
])("what the user's own OpenCode may not do is forbidden in chats too; read-only: %s, %j", async (...how) => {
  const [readOnly, permission, rules] = how
  mkdirSync(standIns.path('settings/opencode'), { recursive: true })
  writeFileSync(standIns.path('settings/opencode/opencode.json'), JSON.stringify({ permission }))
  writeFileSync(standIns.path('project/opencode.jsonc'), '{ "permission": { "edit": "deny" }, }')
  const env = { XDG_CONFIG_HOME: standIns.path('settings') }
  await standIns.open('opencode', { readOnly, addDirs: ['/place'], env }).turn('привет')
  const { body } = standIns.sent('opencode').find(({ path, method }) => path === '/session' && method === 'POST')
  const sent = body.permission.map((rule: object) =>
    Object.values(rule).join(' ').replace(managedHome(), 'MANAGED').replace(homedir(), 'HOME'),
  )
  expect(sent.slice(-rules.length)).toEqual(rules)
})

const KEYS = { read: { 'keys/*': 'deny' } }
test.each<[file: string, config: unknown, rule?: string]>([
  ['settings/opencode/config.json', { permission: KEYS }, 'read keys/* deny'],
  ['settings/opencode/opencode.json', { agent: { build: { permission: KEYS } } }, 'read keys/* deny'],
  ['settings/opencode/opencode.json', { tools: { write: false } }, 'edit * deny'],
  ['settings/opencode/opencode.json', { mode: { build: { tools: { write: false } } } }, 'edit * deny'],
  ['settings/opencode/opencode.json', { permission: { read: { '{env:KEYS}/*': 'deny' } } }, 'read keys/* deny'],
  ['project/.opencode/opencode.jsonc', { permission: KEYS }, 'read keys/* deny'],
  ['named.json', { permission: { read: 'denied' } }, 'read * deny'],
  ['settings/opencode/opencode.json', 'no object'],
])('what OpenCode is forbidden in %s by %j holds in chats, or nothing is sent', async (file, config, rule) => {
  mkdirSync(dirname(standIns.path(file)), { recursive: true })
  writeFileSync(standIns.path(file), JSON.stringify(config))
  const env = { XDG_CONFIG_HOME: standIns.path('settings'), OPENCODE_CONFIG: standIns.path('named.json'), KEYS: 'keys' }
  const turn = standIns.open('opencode', { env }).turn('привет')
  if (!rule) return expect(turn).rejects.toThrow(standIns.path(file))
  await turn
  const { body } = standIns.sent('opencode').find(({ path, method }) => path === '/session' && method === 'POST')
  expect(Object.values(body.permission.at(-1)).join(' ')).toBe(rule)
})

test('a lock of an OpenCode that was killed as it started holds up no chat', async () => {
  const lock = `${managedHome()}/state/opencode/locks/install.lock`
  mkdirSync(lock, { recursive: true })
  await standIns.open('opencode').turn('привет')
  expect(existsSync(lock)).toBe(false)
})

/** The variables that OpenCode needs for itself, as a command of its agent has them. */
async function commandEnvironment(env: Record<string, string>) {
  const file = standIns.path('environment')
  await standIns.open('opencode', { env }).turn(`выполни env > ${file}`)
  const own = /^(XDG_|OPENCODE_|YELTO_OC_|YELTO_OPENCODE_API_KEY|npm_config_offline)/
  return readFileSync(file, 'utf8')
    .split('\n')
    .filter((line) => own.test(line))
}

test("commands have the user's own folders, and neither the keys nor the settings of the server", async () =>
  expect(await commandEnvironment({ XDG_CONFIG_HOME: '/own', YELTO_OPENCODE_API_KEY: 'ключ' })).toEqual([
    'XDG_CONFIG_HOME=/own',
  ]))

test('commands may install packages also by a version whose plugins do not reach them', async () =>
  expect(await commandEnvironment({ AGENT_OPENCODE_VERSION: '1.1.49' })).not.toContain('npm_config_offline=true'))

test('the port is one of our own, closed to web pages, for as long as the server runs', async () => {
  await standIns.open('opencode').turn('привет')
  const guarded = loopbackPorts()
  expect(guarded).not.toEqual([])
  process.kill(standIns.runs('opencode')[0]!.pid, 'SIGKILL')
  await until(() => loopbackPorts().length < guarded.length)
})

test.each([
  [{ YELTO_OPENCODE_PROVIDER: 'other' }, 'Не выбрано подключение AI для OpenCode'],
  [{ YELTO_OPENCODE_BASE_URL: 'https://example.com' }, 'Не указан API-ключ для удалённого провайдера'],
  [{ YELTO_OPENCODE_MODEL: '' }, 'Укажите URL и модель локального/совместимого сервера'],
  [{ YELTO_OPENCODE_PROTOCOL: 'grpc' }, 'Неизвестный протокол модели'],
])('the connection %j is refused', (change, error) =>
  expect(() => managedProviderConfig({ ...OPENCODE_CONNECTION, ...change })).toThrow(error),
)

test('OpenCode hears the limits of its model, where they are known', () => {
  const modelOf = (YELTO_OPENCODE_LIMIT: string) =>
    managedProviderConfig({ ...OPENCODE_CONNECTION, YELTO_OPENCODE_LIMIT }).provider.compatible?.models?.first
  const limit = { context: 90_000, output: 8192 }
  expect([JSON.stringify(limit), ''].map(modelOf)).toEqual([{ name: 'first', limit }, { name: 'first' }])
})

const REMOTE_LIMIT = { context: 1_050_000, input: 922_000, output: 128_000 }
const USUAL = { context: 128_000, output: 32_000 }
const SIGHT = { attachment: true, modalities: { input: ['text', 'image'], output: ['text'] } }
test.each([
  ['is listed', 'https://models.example/v1', { limit: REMOTE_LIMIT, ...SIGHT }],
  ['is listed by another address', 'https://models.example/anthropic', { limit: REMOTE_LIMIT, ...SIGHT }],
  // Without any limit OpenCode would go beyond it.
  ['is not listed', 'https://models.example.org/v1', { limit: USUAL }],
  ['is asked before OpenCode has its list', 'https://models.example/v1', { limit: USUAL }, '{"example":'],
])('the limits of a remote service that %s', async (_, YELTO_OPENCODE_BASE_URL, facts, list?: string) => {
  const limit = { context: 200_000, output: 8192 }
  const services = {
    own: { models: { first: { limit } } },
    plan: { api: 'https://models.example/plan', models: { other: { limit } } },
    example: {
      api: 'https://models.example/v1',
      models: { first: { limit: REMOTE_LIMIT, modalities: { input: ['text', 'image', 'pdf'] } } },
    },
  }
  mkdirSync(`${managedHome()}/cache/opencode`, { recursive: true })
  writeFileSync(`${managedHome()}/cache/opencode/models.json`, list ?? JSON.stringify(services))
  const remote = { ...OPENCODE_CONNECTION, YELTO_OPENCODE_BASE_URL, YELTO_OPENCODE_API_KEY: 'ключ' }
  const env = await withModelFacts(remote, new AbortController().signal)
  expect(managedProviderConfig(env).provider.compatible?.models?.first).toEqual({ name: 'first', ...facts })
})

const LMSTUDIO = { id: 'first', type: 'vlm', loaded_context_length: 40_000 }
const OLLAMA = { name: 'first:latest', context_length: 131_072 }
test.each<[server: string, answers: Record<string, object>, limit?: [context: number, output: number], sees?: boolean]>(
  [
    ['vLLM', { '/v1/models': { data: [{ id: 'first', max_model_len: 32_768 }] } }, [32_768, 8192]],
    [
      'LM Studio',
      { '/v1/models': { data: [{ id: 'first' }] }, '/api/v0/models': { data: [LMSTUDIO] } },
      [40_000, 10_000],
      true,
    ],
    ['Ollama', { '/api/ps': { models: [{ ...OLLAMA, name: 'other' }, OLLAMA] } }, [131_072, 32_000]],
    [
      'Ollama, which has to load the model',
      { '/api/ps': { models: [] }, '/api/generate': { done: true } },
      [131_072, 32_000],
    ],
    [
      'Ollama with too little room for OpenCode',
      { '/api/ps': { models: [{ ...OLLAMA, context_length: 4096 }] }, '/api/show': { capabilities: ['vision'] } },
      undefined,
      true,
    ],
    ['a server that tells nothing', {}],
  ],
)('%s tells how long a conversation may be, and whether the model sees', async (_, answers, known, sees) => {
  const server = createServer(({ url = '' }, response) => {
    response.writeHead(answers[url] ? 200 : 404).end(JSON.stringify(answers[url]))
    if (url === '/api/generate') answers['/api/ps'] = { models: [OLLAMA] }
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const YELTO_OPENCODE_BASE_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  const env = await withModelFacts({ ...OPENCODE_CONNECTION, YELTO_OPENCODE_BASE_URL }, new AbortController().signal)
  const limit = known && { context: known[0], output: known[1] }
  const sight = sees && SIGHT
  expect(managedProviderConfig(env).provider.compatible?.models?.first).toEqual({ name: 'first', limit, ...sight })
})

test('a server that ends at its start, since others set up the same store, is started once more', async () => {
  const died = standIns.path('died')
  standIns.replace('opencode', `[ -e '${died}' ] || { : > '${died}'; exit 1; }\nPATH="\${PATH#*:}"\nexec opencode "$@"`)
  expect(await standIns.open('opencode').turn('ответь 42')).toMatchObject({ status: 'ok', text: '42' })
  expect(existsSync(died)).toBe(true)
})

test('without the component and without OpenCode 1.x the refusal says what to install', async () => {
  const newer = standIns.open('opencode', { env: { AGENT_OPENCODE_VERSION: '2.2.5' } })
  await expect(newer.send('привет')).rejects.toThrow(/нужен OpenCode 1\.x, а у вас 2\.2\.5.*opencode-ai@1$/)
  const locate = vi.spyOn(platform, 'locate').mockResolvedValue(null)
  await expect(standIns.open('opencode').send('привет')).rejects.toThrow(/^OpenCode не установлен/)
  locate.mockRestore()
})

test.each([
  [{}, '1.18.31', undefined, true],
  [{}, '1.19.5', 'Нужен OpenCode 1.18.31; обнаружена другая версия компонента', true],
  [{ sha256: '00' }, '1.18.31', 'Компонент OpenCode повреждён. Переустановите полный выпуск Desktop', false],
  [{ arch: 'other' }, '1.18.31', 'Компонент OpenCode не соответствует этому выпуску Desktop', false],
  [undefined, '1.18.31', 'Не найден манифест компонента OpenCode', false],
])('a component with the manifest %j and version %s', async (change, version, error, isRun) => {
  const folder = standIns.path('resources/managed/opencode')
  const script = `#!/bin/sh\n: > '${standIns.path('ran')}'; echo ${version}\n`
  const sha256 = createHash('sha256').update(script).digest('hex')
  const manifest = { version: '1.18.31', platform: process.platform, arch: process.arch, sha256, ...change }
  mkdirSync(folder, { recursive: true })
  writeFileSync(`${folder}/opencode`, script, { mode: 0o755 })
  if (change) writeFileSync(`${folder}/component.json`, JSON.stringify(manifest))
  vi.stubEnv('YELTO_EXECUTOR_RESOURCES', standIns.path('resources'))
  expect(await managedOpenCodeBinary({}).catch(({ message }) => message)).toBe(error ?? `${folder}/opencode`)
  expect(existsSync(standIns.path('ran'))).toBe(isRun)
})
