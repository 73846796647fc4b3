import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { closeServer } from '#main/base/http/testing'
import { configuration, yeltoPath } from '#main/base/platform'
import { createTestHarness } from '#main/programs/harness/testing'
import { testSettings } from '#main/programs/terminals/testing'
import { CLAUDE_ROUTER_ID } from '#shared/programs/network'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { SPEND_CHECK_WAIT_MS } from './launch.ts'
import { createTestRouter, type RouterService, startRouterService } from './testing.ts'

const SIGN_IN = 'Войдите в аккаунт YeltoCode — Yelto Router работает по нему'
const NO_MONEY = 'Баланс Yelto Router закончился — пополните в Настройки → Yelto Router'

let folder: string
let service: RouterService
let place: ReturnType<typeof createTestHarness>
let router: ReturnType<typeof createTestRouter>

async function quit() {
  // The network too: what it notes of started panes is still on its way to the folder.
  const { kills } = place.network.quit
  for (const { run } of [...router.quit.kills, ...router.quit.saves, ...kills]) await run()
}

function start() {
  place = createTestHarness(testSettings())
  router = createTestRouter(place)
}

/** Another run of the application, in the same place. */
async function restart() {
  await quit()
  start()
}

beforeEach(async () => {
  // However slow the machine, no launch gives up on the balance.
  const { setTimeout: after } = globalThis
  vi.stubGlobal('setTimeout', (action: () => void, ms: number, ...more: []) =>
    after(action, ms === SPEND_CHECK_WAIT_MS ? 60_000 : ms, ...more),
  )
  folder = mkdtempSync(join(tmpdir(), 'router-'))
  vi.stubEnv('HOME', folder)
  vi.stubEnv('YELTO_DATA_DIR', folder)
  service = await startRouterService()
  configuration.routerApi = service.api
  start()
})
afterEach(async () => {
  vi.useRealTimers()
  await quit()
  service.close()
  configuration.routerApi = ''
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

const actions = () => service.calls.map(({ action }) => action)
const launch = () => place.network.planSpawn({ paneId: 'p', agent: 'claude', accountId: CLAUDE_ROUTER_ID })
const file = () => readFileSync(yeltoPath('router.json'), 'utf8')
const stored = () => JSON.parse(file())
const ask = () => router.requests

test('launches at once share one bridge and one key, and only the local token reaches them', async () => {
  const [first, second] = await Promise.all([launch(), launch()])
  expect(actions().sort()).toEqual(['desktop_key', 'status'])
  expect(first.env).toEqual(second.env)
  expect(first.env.ANTHROPIC_BASE_URL).toBe(`http://127.0.0.1:${stored().port}`)
  expect(first.model).toBe('anthropic/claude-haiku-5.5')
  // Else Claude Code would go on at the user's cloud.
  expect([first.env, first.settingsEnv].map((env) => env.CLAUDE_CODE_USE_BEDROCK)).toEqual(['', ''])
  expect(service.calls[0]).toMatchObject({ token: 'token-of-anna', device_id: 'device' })
  const token = first.env.ANTHROPIC_AUTH_TOKEN!
  expect(token).toHaveLength(43)
  expect(file()).not.toMatch(new RegExp(`yr_device|${token}`))

  await restart()
  expect((await launch()).env).toEqual(first.env)
  expect(actions()).toHaveLength(2)
})

test.each<[string, unknown, string | undefined]>([
  ['some money', 100, undefined],
  ['no word of the money', 'x', undefined],
  ['no money', 0, `Yelto Router: ${NO_MONEY}. Панель не запущена: `],
])('with %s', async (_, balance, block) => {
  service.balance = balance
  expect((await launch()).block?.slice(0, block?.length)).toBe(block)
  const { error, balanceKop } = await ask()['router:view']()
  expect([error, balanceKop]).toEqual([block && NO_MONEY, balance === 'x' ? null : balance])
  // A later launch asks again, and an unknown balance stops nobody.
  service.failure = [500, {}]
  expect((await launch()).block).toBeUndefined()
})

test('without an account, or without an address, nothing is sent', async () => {
  router.signOut()
  expect((await launch()).block).toContain(`Yelto Router: ${SIGN_IN}. Панель`)
  expect(await ask()['router:setClaudeDefault'](true)).toMatchObject({ claudeDefault: false, error: SIGN_IN })
  expect(await ask()['router:setOpencode'](true)).toMatchObject({ view: { opencode: false }, note: SIGN_IN })
  await expect(router.routerAppKey('x')).rejects.toThrow(SIGN_IN)
  configuration.routerApi = ''
  await restart()
  const { available, error } = await ask()['router:refresh']()
  expect([available, error]).toEqual([false, 'Yelto Router не настроен: в этой сборке нет адреса службы'])
  expect(service.calls).toEqual([])
})

test('a launch waits while the key ring asks for its password', async () => {
  const open = router.lock()
  const started = launch()
  await vi.waitFor(() => expect(existsSync(yeltoPath('router.json'))).toBe(true)) // the bridge is there
  open()
  expect((await started).block).toBeUndefined()
})

test('a key belongs to one account, and is revoked when that signs out', async () => {
  await launch()
  router.signIn('boris')
  await launch()
  expect(actions()).toEqual(['desktop_key', 'status', 'desktop_key'])
  router.signOut()
  await vi.waitFor(() =>
    expect(service.calls.at(-1)).toMatchObject({ action: 'desktop_revoke', token: 'token-of-boris' }),
  )
  expect(await ask()['router:view']()).toMatchObject({ signedIn: false, hasKey: false })
})

test('a key that cannot be revoked is forgotten all the same', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  await launch()
  configuration.routerApi = '' // every call fails at once, long before the file is written
  router.signOut()
  await vi.waitFor(() => expect(log).toHaveBeenCalledWith(expect.stringMatching(/отзыв ключа/), expect.anything()))
  await vi.waitFor(() => expect(stored()).toMatchObject({ key: '', keyOwner: '' }))
  log.mockRestore()
})

test('a taken port is tried again, then another one is taken and kept', async () => {
  await launch()
  const { port } = stored()
  await quit()
  const other = createServer().listen(port, '127.0.0.1')
  await restart()
  const { env } = await launch()
  expect(env.ANTHROPIC_BASE_URL).toBe(`http://127.0.0.1:${stored().port}`)
  expect(stored().port).not.toBe(port)
  await closeServer(other)
})

test('without a keychain the keys are only in memory; what was stored openly is sealed once that is possible', async () => {
  router.keychain.available = () => false
  await launch()
  expect(stored()).toMatchObject({ token: '', key: '' })
  expect((await ask()['router:view']()).hasKey).toBe(true)

  const token = Buffer.from('old-token').toString('base64')
  writeFileSync(yeltoPath('router.json'), JSON.stringify({ ...stored(), encrypted: false, token }))
  await restart()
  expect((await launch()).env.ANTHROPIC_AUTH_TOKEN).toBe('old-token')
  expect(stored()).toMatchObject({ encrypted: true, token: expect.not.stringContaining(token) })
  await restart()
  expect((await launch()).env.ANTHROPIC_AUTH_TOKEN).toBe('old-token')
})

test('a damaged file is kept aside', async () => {
  writeFileSync(yeltoPath('router.json'), '{"port"')
  await restart()
  await ask()['router:setModel']('vendor/large')
  expect(stored().model).toBe('vendor/large')
  expect(readdirSync(yeltoPath()).filter((name) => name.startsWith('router.json.broken-'))).toHaveLength(1)
})

test('addresses, models and ports of a file or an answer are checked', async () => {
  const status = { topupUrl: 'http://x', models: [{ id: '' }, { id: 'a', max_output: -1, live: 1 }], balanceKop: null }
  const record = { port: 80, baseUrl: 'http://far.example/v1', model: 7, status }
  writeFileSync(yeltoPath('router.json'), JSON.stringify(record))
  await restart()
  expect(await ask()['router:view']()).toMatchObject({
    bridge: { running: false, port: 0 },
    baseUrl: '',
    topupUrl: '',
    balanceKop: null,
    selectedModel: 'anthropic/claude-haiku-5.5',
    models: [{ id: 'a', label: 'a', maxOutput: 0, live: false }],
  })
  service.balance = 1234.6
  expect(await ask()['router:refresh']()).toMatchObject({
    baseUrl: `${service.url}/v1`,
    balanceKop: 1235,
    models: [{ label: 'Haiku' }, { label: 'Large', inKopPerMtok: 30_000, maxOutput: 16_000 }, { label: 'Old' }],
  })
  await expect(ask()['router:setModel']('a b')).rejects.toThrow('Некорректный идентификатор модели')
})

test.each<[number, object, string]>([
  [429, {}, 'Слишком частые запросы к Yelto Router — подождите минуту'],
  [500, { message: ' Работы ' }, 'Работы'],
  [200, { ok: true, key: 'yr_short' }, 'Сервер Yelto Router не выдал ключ устройства'],
  [400, { error: 'account' }, 'Yelto Router не принял ваш вход в YeltoCode — выйдите из аккаунта и войдите заново'],
])('the service answers %s with %j', async (...failure) => {
  const [status, body, message] = failure
  service.failure = [status, body]
  expect((await ask()['router:setClaudeDefault'](true)).error).toBe(message)
  expect(stored().key).toBe('')
})

test('Claude Code goes back to the account that it had before', async () => {
  const own = await place.network.requests['net:addAccount']('claude', 'Свой')
  await place.network.setPolicy({ claudeAccountId: own })
  const present = () => place.network.getPolicy().claudeAccountId
  for (const [expected, before] of [
    [own, () => {}],
    ['', () => place.network.requests['net:removeAccount'](own)],
  ] as const) {
    await ask()['router:setClaudeDefault'](true)
    expect(present()).toBe(CLAUDE_ROUTER_ID)
    await before()
    await ask()['router:setClaudeDefault'](false)
    expect(present()).toBe(expected)
  }
})

test.each([false, true])(
  'an account that the user chooses while the router connects stays (again: %s)',
  async (again) => {
    const own = await place.network.requests['net:addAccount']('claude', 'Свой')
    // By then it only takes a moment, in which the user's choice is still being written.
    if (again) for (const on of [true, false]) await ask()['router:setClaudeDefault'](on)
    const connecting = ask()['router:setClaudeDefault'](true)
    await place.network.setPolicy({ claudeAccountId: own })
    expect(await connecting).toMatchObject({ claudeDefault: false, error: expect.stringContaining('другой аккаунт') })
    expect(place.network.getPolicy().claudeAccountId).toBe(own)
  },
)

/** Panes whose programs run, as far as the network knows. */
async function startPanes(panes: Record<string, object>) {
  vi.spyOn(place.terminals, 'has').mockReturnValue(true)
  for (const [paneId, pane] of Object.entries(panes)) {
    const options = { paneId, cwd: folder, cols: 80, rows: 24, ...pane }
    await place.network.stages.plan.run({ options, extras: { env: {}, settingsEnv: {} } } as never)
  }
}

test('a pane on the router has to start anew for another model, and no other pane does', async () => {
  const { network } = place
  const changed = vi.fn()
  network.on('choicesChanged', changed)
  await startPanes({ 'on-router': { agent: 'claude', accountId: CLAUDE_ROUTER_ID }, own: { agent: 'claude' } })
  const chosen = network.choices()
  for (const _again of [1, 2]) await ask()['router:setModel']('vendor/large')
  expect([network.panesBehind(), changed.mock.calls.length]).toEqual([['on-router'], 1])
  // Tasks in the background are to ask anew before their next start.
  expect(network.choices()).not.toBe(chosen)
})

test('what waits for its subscription does not go on for money when the router is chosen, but by another account', async () => {
  const { network } = place
  const made = () => [network.choicesMade(), network.choicesForTasks()]
  const choose = async (name: string) =>
    network.setPolicy({ claudeAccountId: await network.requests['net:addAccount']('claude', name) })
  const before = network.choicesMade()
  // A task's turn may still be going on by then.
  await choose('Второй')
  expect(made()).toEqual([before + 1, before + 1])
  await ask()['router:setClaudeDefault'](true)
  await ask()['router:setModel']('vendor/large')
  expect([network.getPolicy().claudeAccountId, ...made()]).toEqual([CLAUDE_ROUTER_ID, before + 1, undefined])
  await choose('Третий')
  expect(made()).toEqual([before + 2, before + 2])
})

test("OpenCode's panes have to start anew once the router serves them, with another model, or no longer", async () => {
  const { network } = place
  const panes = {
    named: { agent: 'custom', customCommand: 'opencode' },
    told: { agent: 'custom', customCommand: './my-agent', engineId: 'opencode' },
  }
  const others = { claude: { agent: 'claude' }, command: { agent: 'custom', customCommand: 'htop' } }
  const behind: string[][] = []
  network.on('choicesChanged', () => behind.push(network.panesBehind()))
  for (const choose of [
    () => ask()['router:setOpencode'](true),
    () => ask()['router:setModel']('vendor/large'),
    () => ask()['router:setOpencode'](false),
  ]) {
    await startPanes({ ...panes, ...others })
    for (const _again of [1, 2]) await choose()
    expect(behind.splice(0)).toEqual([Object.keys(panes)])
  }
  // It pays for none of them any more.
  await startPanes(panes)
  await ask()['router:setModel']('vendor/old')
  expect(behind).toEqual([[]])
})

test("OpenCode's chats follow the router, unless they have a connection of their own", async () => {
  const connection = () => place.harness.openCodeConnection
  await ask()['router:setOpencode'](true)
  await ask()['router:setModel']('vendor/large')
  expect(connection().openCodeConnectionView()).toMatchObject({ router: true, model: 'vendor/large' })
  await ask()['router:refresh']()
  expect((await connection().openCodeConnectionEnvReady()).env).toMatchObject({
    YELTO_OPENCODE_BASE_URL: `http://127.0.0.1:${stored().port}/v1`,
    // As in panes: each turn pays for the whole conversation.
    YELTO_OPENCODE_LIMIT: '{"context":90000,"output":16000}',
  })
  // As while one of them works.
  vi.spyOn(connection(), 'saveOpenCodeConnection').mockRejectedValueOnce(new Error('Остановите задания'))
  const behind = 'Чаты OpenCode остались на прежней модели. Остановите задания'
  for (const error of [behind, undefined]) expect((await ask()['router:setModel']('vendor/old')).error).toBe(error)
  expect((await ask()['router:setOpencode'](false)).note).toBe('Чаты OpenCode отключены от Yelto Router.')
  const own = { provider: 'ollama', apiKey: '', model: 'qwen' }
  await connection().saveOpenCodeConnection(own)
  expect((await ask()['router:setOpencode'](true)).note).toContain('У чатов OpenCode своё подключение')
  expect(connection().openCodeConnectionView()).toMatchObject({ provider: 'ollama' })
})

test('an application gets a key in its environment', async () => {
  service.env = { OWN: 'a', lower: 'b', NUMBER: 1, YELTO_ROUTER_BASE_URL: 'https://own.example' }
  const { keyId, env } = await router.routerAppKey(` ${'я'.repeat(60)}`)
  expect(service.calls.at(-1)?.app).toBe('я'.repeat(48))
  expect([keyId, env]).toEqual([
    1,
    { OWN: 'a', YELTO_ROUTER_API_KEY: 'yr_device-1', YELTO_ROUTER_BASE_URL: 'https://own.example' },
  ])
  await expect(router.routerAppKey(' ')).rejects.toThrow('Укажите имя приложения')
})
