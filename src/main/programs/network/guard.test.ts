import { execFileSync, execSync, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { createServer, get } from 'node:http'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { createMemoryKeychain, type Keychain } from '#desktop'
import { closeServer, listenOn, PROXY_EXIT, startTarget } from '#main/base/http/testing'
import { configuration } from '#main/base/platform'
import { pidAlive } from '#shared/platform'
import { NO_WAY_OUT } from '#shared/programs/harness'
import { CLAUDE_ROUTER_ID, type NetPolicy } from '#shared/programs/network'
import { ANOTHER_PERSON, answerTo, isRoot } from '../../../../tests/another-user.ts'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createNetGuard, type NetGuard } from './guard.ts'
import { hasMicrosocks, PROXY_PASSWORD, startSocks } from './testing.ts'
import { createTunnelEngine, type EngineRelease } from './tunnels/engine.ts'

const WITHOUT_CLOUDS = { CLAUDE_CODE_USE_BEDROCK: '', CLAUDE_CODE_USE_VERTEX: '', CLAUDE_CODE_USE_FOUNDRY: '' }
const TOKEN = `sk-ant-oat01-${'Zq_9-'.repeat(19)}`
/** Nothing listens on this port. */
const DEAD_PROXY = 'http://127.0.0.1:9'
const keychain = createMemoryKeychain()

let folder: string
let guard: NetGuard
let target: Awaited<ReturnType<typeof startTarget>>
let vpn: string[]
let ends: (() => unknown)[]

interface Start {
  keys?: Keychain
  keysSettled?(): Promise<unknown>
  release?: EngineRelease
}

const settled = async () => {}

function startGuard({ keys = keychain, keysSettled = settled, release }: Start = {}) {
  const engine = createTunnelEngine(join(folder, 'engine'), release)
  guard = createNetGuard({
    folder,
    keychain: keys,
    keysSettled,
    engine,
    vpnAdapters: () => vpn,
    onChange() {},
    engineStartMs: 30_000,
  })
  ends.push(guard.shutdownNetGuard)
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'network-'))
  vi.stubEnv('HOME', folder)
  for (const name of ['CLAUDE_CONFIG_DIR', 'ANTHROPIC_BASE_URL']) vi.stubEnv(name, undefined)
  vpn = []
  target = await startTarget()
  ends = [target.close]
  configuration.modelServices.claude = `${target.url}/probe`
  configuration.exitLocation = ''
  startGuard()
})

afterEach(async () => {
  for (const end of ends.reverse()) await end()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

/** A small HTTP proxy that wants a password. */
async function startHttpProxy(): Promise<string> {
  const login = `Basic ${Buffer.from(`anna:${PROXY_PASSWORD}`).toString('base64')}`
  const server = createServer(({ url = '', headers }, response) => {
    if (headers['proxy-authorization'] !== login) response.writeHead(407).end()
    else get(url, { localAddress: PROXY_EXIT }, (answer) => answer.pipe(response))
  })
  server.on('connect', ({ url = '', headers }, client) => {
    client.on('error', () => {})
    if (headers['proxy-authorization'] !== login) return void client.end('HTTP/1.1 407 No\r\n\r\n')
    const [host, port] = url.split(':')
    const upstream = connect({ host, port: Number(port), localAddress: PROXY_EXIT }).on('error', () => {})
    client.write('HTTP/1.1 200 OK\r\n\r\n')
    client.pipe(upstream).pipe(client)
    ends.push(() => [client.destroy(), upstream.destroy()])
  })
  const port = await listenOn(server)
  ends.push(() => closeServer(server))
  return `http://anna:${encodeURIComponent(PROXY_PASSWORD)}@127.0.0.1:${port}`
}

async function choose(link: string, policy: Partial<NetPolicy> = { mode: 'strict' }): Promise<string> {
  const { added, errors } = await guard.addProxies(link)
  expect(errors).toEqual([])
  const id = added[0]?.id ?? ''
  await guard.setPolicy({ ...policy, defaultProxyId: id })
  return id
}

const plan = (agent = 'claude', more = {}) => guard.planSpawn({ paneId: 'p', agent, ...more })

/** As programs ask for a plain HTTP address: without a tunnel. */
const askPlainly = (proxy: string | undefined, path: string, site = target.url) =>
  new Promise<string>((resolve, reject) => {
    get(proxy ?? '', { path: site + path, agent: false }, async (answer) =>
      resolve(`${answer.statusCode} ${Buffer.concat(await answer.toArray())}`),
    ).on('error', reject)
  })

const allFiles = () =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => statSync(join(folder, name)).isFile())
    .map((name) => readFileSync(join(folder, name), 'utf8'))
    .join('\n')

test.each([
  ['system', 'up', false, 'direct', '{}', 'direct'],
  ['proxy', 'none', false, 'direct', '{}', 'direct'],
  ['system', 'none', true, 'block', 'null', 'none'],
  ['proxy', 'up', true, 'block', 'null', 'none'],
  ['strict', 'none', false, 'block', 'null', 'none'],
  ['proxy', 'up', false, 'proxy', 'proxy', 'proxy'],
  ['strict', 'up', false, 'proxy', 'proxy', 'proxy'],
  ['strict', 'down', false, 'block', 'null', 'none'],
  ['proxy', 'down', false, 'note', '{}', 'none'],
] as const)(
  'mode %s, proxy %s, VPN missing %s: launch %s, environment %s, request %s',
  async (mode, proxy, requireVpn, ...expected) => {
    await choose({ up: await startHttpProxy(), down: DEAD_PROXY, none: '' }[proxy], { mode, requireVpn })
    const { env, block, note } = await plan()
    const route = await guard.envForProvider('codex')
    const response = await guard.fetchForProvider('claude', `${target.url}/x`, {}, 'claude:default')
    expect([
      (block && 'block') ?? (note && 'note') ?? (env.HTTPS_PROXY ? 'proxy' : 'direct'),
      route?.HTTPS_PROXY ? 'proxy' : JSON.stringify(route),
      target.seen.join().replace(' /x', '') || 'none',
    ]).toEqual(expected)
    expect(await response?.text()).toBe(expected[2] === 'none' ? undefined : 'ответ цели')
  },
)

test('another route or default login is announced, and nothing else is', async () => {
  const heard = vi.fn()
  guard.on('choicesChanged', heard)
  const id = (await guard.addProxies(DEAD_PROXY)).added[0]?.id ?? ''
  await guard.renameProxy(id, 'Дом')
  await guard.setAccountToken(await guard.addAccount('claude', ''), TOKEN)
  expect(heard).not.toHaveBeenCalled()
  await guard.setPolicy({ mode: 'strict' })
  await guard.updateAccount('codex:default', { proxyId: id })
  await guard.removeProxy(id)
  expect(heard).toHaveBeenCalledTimes(3)
})

test.each([
  ['strict', expect.stringContaining('прокси не выбран')],
  ['proxy', undefined],
] as const)('once its proxy is removed, nothing more is sent to it in mode %s', async (mode, block) => {
  const id = await choose(await startHttpProxy(), { mode })
  expect((await plan()).env.HTTPS_PROXY).toMatch(/^http/)
  await guard.removeProxy(id)
  const next = await plan()
  expect([next.block, next.env.HTTPS_PROXY]).toEqual([block, undefined])
})

test('a launch that waits for a tunnel follows a policy that changes meanwhile', async () => {
  let found = () => {}
  const searching = new Promise<undefined>((resolve) => (found = () => resolve(undefined)))
  const engine = { ...createTunnelEngine(join(folder, 'engine'), undefined), find: () => searching }
  guard = createNetGuard({
    folder,
    keychain,
    keysSettled: settled,
    engine,
    vpnAdapters: () => [],
    onChange() {},
    engineStartMs: 100,
  })
  ends.push(guard.shutdownNetGuard)
  await choose('trojan://x@h.example')
  const launch = plan()
  const changed = guard.setPolicy({ mode: 'system' })
  await vi.waitFor(() => expect(guard.getPolicy().mode).toBe('system'))
  found()
  expect([(await launch).block, (await changed).mode]).toEqual([undefined, 'system'])
})

test('who demands a VPN while there is none ends what works; one that is lost later only keeps agents from starting', async () => {
  await guard.setPolicy({ requireVpn: true })
  expect(guard.isPastVpn()).toBe(true)
  vpn = ['wg0']
  const connected = guard.choices()
  expect([(await plan()).block, guard.isPastVpn()]).toEqual([undefined, false])
  vpn = []
  const { block, failure } = await plan()
  expect([block, failure, guard.isPastVpn()]).toEqual([expect.stringContaining('нужен VPN'), NO_WAY_OUT, false])
  // Tasks in the background are to ask anew before their next start.
  expect(guard.choices()).not.toBe(connected)
})

test('a connected VPN satisfies the policy, and a plain terminal always starts', async () => {
  await guard.setPolicy({ mode: 'strict', requireVpn: true })
  expect(await plan('shell')).toMatchObject({ note: expect.stringContaining('напрямую') })
  vpn = ['wg0']
  await choose(DEAD_PROXY)
  const shell = await plan('shell')
  expect([shell.block, shell.env.HTTPS_PROXY]).toEqual([undefined, expect.stringMatching(/^http:\/\/127\.0\.0\.1:/)])
  await guard.setPolicy({ mode: 'proxy', defaultProxyId: '' })
  expect([(await plan()).block, (await plan('shell')).env.HTTPS_PROXY]).toEqual([undefined, undefined])
})

describe.each(['http', 'socks5'])('through a proxy of the kind %s', (kind) => {
  const missing = kind === 'socks5' && !hasMicrosocks()
  async function startProxy() {
    if (kind === 'http') return startHttpProxy()
    const socks = await startSocks()
    ends.push(socks.stop)
    return socks.link
  }

  test.skipIf(missing)(
    'requests arrive, at the same local address after a restart, and no file has the password',
    async () => {
      const link = await startProxy()
      const id = await choose(link)
      const { env, settingsEnv } = await plan()
      expect(settingsEnv.HTTPS_PROXY).toBe(env.HTTPS_PROXY)
      expect(await guard.testProxy(id, true)).toMatchObject({
        state: 'up',
        reachable: true,
        latencyMs: expect.any(Number),
      })
      await guard.shutdownNetGuard()
      startGuard()
      await guard.start()
      expect(await askPlainly(env.HTTP_PROXY, '/plain?a=1')).toBe('200 ответ цели')
      expect(target.seen).toEqual(['proxy /probe', 'proxy /plain?a=1'])
      expect(allFiles() + JSON.stringify([env, await guard.snapshot()])).not.toMatch(/w0rd/)
      expect(guard.revealProxy(id)).toBe(link)
      expect(await guard.addProxies(link)).toEqual({ added: [], skipped: 1, errors: [] })
    },
  )

  test.skipIf(missing)('a wrong password is named, and nothing goes out', async () => {
    const id = await choose((await startProxy()).replace('anna:', 'anna:x'))
    expect(await guard.testProxy(id, false)).toMatchObject({
      reachable: false,
      error: 'прокси не принял имя или пароль',
    })
    expect(await askPlainly((await plan()).env.HTTP_PROXY, '/')).toMatch(/^(407|502)/)
    expect(target.seen).toEqual([])
  })
})

test('a program with a proxy reaches the network inside directly, which the proxy does not know', async () => {
  await choose(await startHttpProxy())
  const inside = await startTarget(undefined, 'localhost')
  ends.push(inside.close)
  const { HTTP_PROXY } = (await plan()).env
  expect(await askPlainly(HTTP_PROXY, '/plain', inside.url)).toBe('200 ответ цели')
  const { port } = new URL(HTTP_PROXY ?? '')
  const words = `CONNECT ${new URL(inside.url).host} HTTP/1.1\r\n\r\n`
  const socket = connect(Number(port), '127.0.0.1', () => socket.write(words))
  ends.push(() => socket.destroy())
  expect(String((await once(socket, 'data'))[0])).toContain('200')
  socket.write('GET /tunnel HTTP/1.0\r\n\r\n')
  await vi.waitFor(() => expect(inside.seen).toEqual(['direct /plain', 'direct /tunnel']))
})

test.skipIf(!isRoot)('another person on the machine gets nothing through the proxy', async () => {
  await choose(await startHttpProxy())
  const port = Number(new URL((await plan()).env.HTTP_PROXY ?? '').port)
  for (const request of [`GET ${target.url}/`, `CONNECT ${new URL(target.url).host}`]) {
    const words = `${request} HTTP/1.0\\r\\n\\r\\n`
    expect(await answerTo(ANOTHER_PERSON, words, port)).toMatch(/^HTTP\/1.1 403 /)
    expect(await answerTo(0, words, port)).toMatch(/^HTTP\/1.1 200 /)
  }
  expect(target.seen).toEqual(['proxy /'])
})

test('a local port that another program has taken is given up', async () => {
  await choose(await startHttpProxy())
  const before = new URL((await plan()).env.HTTP_PROXY ?? '')
  await guard.setPolicy({ mode: 'system' })
  const squatter = createServer((_asked, response) => response.end('чужой'))
  await new Promise<void>((listening) => squatter.listen(Number(before.port), '127.0.0.1', listening))
  ends.push(() => closeServer(squatter))
  await guard.setPolicy({ mode: 'strict' })
  expect(await askPlainly((await plan()).env.HTTP_PROXY, '/')).toBe('200 ответ цели')
})

test('a check names the exit, where a service for that is configured', async () => {
  const service = await startTarget((asked, response) =>
    response.end(JSON.stringify({ ip: asked.socket.remoteAddress, country: 'LV' })),
  )
  ends.push(service.close)
  configuration.exitLocation = service.url
  const id = await choose(`${await startHttpProxy()}#Рига`)
  expect(await guard.checkNow(id)).toMatchObject({
    ok: true,
    via: 'tunnel',
    proxyName: 'Рига',
    exitIp: PROXY_EXIT,
    location: 'LV',
  })
  expect(await guard.checkNow()).toMatchObject({ ok: true, via: 'direct', exitIp: '127.0.0.1' })
  expect(await guard.checkNow(await choose(DEAD_PROXY))).toMatchObject({ ok: false, error: 'туннель не поднялся' })
})

test('a model service that refuses the country counts as out of reach', async () => {
  const service = await startTarget((_asked, response) => response.writeHead(403).end('Request not allowed'))
  ends.push(service.close)
  configuration.modelServices.claude = service.url
  expect(await guard.checkNow()).toMatchObject({ ok: false, error: expect.stringContaining('VPN') })
})

test('a program is served unless its way is closed, its tunnel is down or its vendor refuses the country', async () => {
  let answer: [status: number, text: string] = [404, '']
  const service = await startTarget((_asked, response) => response.writeHead(answer[0]).end(answer[1]))
  ends.push(service.close)
  configuration.modelServices.claude = service.url
  expect(await guard.reachOf('claude')).toBe('served')
  expect(await guard.reachOf('claude', { proxy: DEAD_PROXY })).toBe('unserved')
  answer = [403, 'Request not allowed']
  expect(await guard.reachOf('claude')).toBe('unserved')
  answer = [403, 'Just a moment...']
  expect(await guard.reachOf('claude')).toBe('served')
  await guard.setPolicy({ requireVpn: true })
  expect(await guard.reachOf('claude')).toBe('closed')
  vpn = ['wg0']
  expect(await guard.reachOf('claude')).toBe('served')
})

test("a program that works at its user's gateway is served by that one, while it uses his own sign-in", async () => {
  configuration.modelServices.claude = DEAD_PROXY
  vi.stubEnv('ANTHROPIC_BASE_URL', target.url)
  expect(await guard.reachOf('claude')).toBe('served')
  const accountId = await guard.addAccount('claude', '')
  expect(await guard.reachOf('claude', { accountId })).toBe('unserved')
})

test('subscriptions are followed, and their failures name no key', async () => {
  const list = Buffer.from('trojan://a@a.example#A\nnonsense\n').toString('base64')
  const service = await startTarget(({ url }, response) => response.writeHead(url === '/KEY' ? 200 : 403).end(list))
  ends.push(service.close)
  const { added, errors } = await guard.addProxies(`${service.url}/KEY\n${service.url}/OLD-KEY`)
  expect(added).toMatchObject([{ name: 'A', needsEngine: true }])
  expect(errors).toEqual([expect.stringContaining('Строка 2'), expect.stringContaining('сервер ответил 403')])
  expect(errors.join()).not.toContain('KEY')
})

test('without a keychain only what is not secret is stored', async () => {
  const accountId = await guard.addAccount('claude', '')
  await guard.setAccountToken(accountId, TOKEN)
  const id = await choose(await startHttpProxy())
  await guard.shutdownNetGuard()
  startGuard({ keys: { available: () => false, encrypt: vi.fn(), decrypt: () => expect.fail('locked') } })
  expect((await plan()).block).toContain('ключница')
  expect(guard.revealProxy(id)).toBeNull()
  await guard.setPolicy({ mode: 'system' })
  expect((await plan('claude', { accountId })).block).toContain('не расшифрован: ключница')
  const { added, errors } = await guard.addProxies('socks5://a:w0rd@a.example\nsocks5://b.example')
  expect([added.length, errors]).toEqual([1, [expect.stringContaining('ключница')]])
  expect(await guard.setAccountToken(await guard.addAccount('claude', ''), TOKEN)).toMatchObject({ ok: false })
  expect(allFiles()).not.toMatch(/w0rd|Zq_9/)
})

test('a launch waits for its proxy while the key ring asks for its password', async () => {
  await choose(await startHttpProxy(), { mode: 'proxy' })
  await guard.shutdownNetGuard()
  let isOpen = false
  let open = () => {}
  const opening = new Promise<void>((resolve) => (open = resolve))
  startGuard({
    keys: {
      ...keychain,
      available: () => isOpen,
      decrypt: (sealed) => (isOpen ? keychain.decrypt(sealed) : expect.fail('locked')),
    },
    keysSettled: () => opening,
  })
  const launch = plan()
  isOpen = true
  open()
  expect((await launch).env.HTTPS_PROXY).toMatch(/^http:\/\/127/)
})

test('a policy that cannot be read closes the network until the user sets it anew, and is kept', async () => {
  writeFileSync(join(folder, 'network.json'), '{"policy": {"mode": "str')
  const closed = /^Защита сети: настройки не прочитаны .*Запуск отменён/
  expect((await plan()).block).toMatch(closed)
  expect(await guard.envForProvider('claude')).toBeNull()
  // What is no choice of a route opens none.
  await guard.addAccount('claude', 'Рабочий')
  expect((await plan()).block).toContain('прямые запросы запрещены')
  await guard.setPolicy({ mode: 'system' })
  expect((await plan()).block).toBeUndefined()
  expect(allFiles()).toContain('{"policy": {"mode": "str')
})

test('a mode that only a newer version knows is no leave to go directly', async () => {
  writeFileSync(join(folder, 'network.json'), '{"policy": {"mode": "relay"}}')
  expect((await plan()).block).toContain('прямые запросы запрещены')
})

test('a new Codex account has the settings of the first one, but keeps its own login', async () => {
  const own = join(folder, 'own')
  vi.stubEnv('CODEX_HOME', own)
  mkdirSync(own)
  writeFileSync(join(own, 'config.toml'), 'model = "gpt-5"\ncli_auth_credentials_store = "keyring"\n[mcp_servers.a]\n')
  writeFileSync(join(own, 'auth.json'), '{}')
  const accountId = await guard.addAccount('codex', '')
  const home = guard.codexHomeFor(accountId)
  const config = () => readFileSync(join(home, 'config.toml'), 'utf8')
  expect(readdirSync(home)).toEqual(['config.toml'])
  expect(config()).toBe('model = "gpt-5"\n\n[mcp_servers.a]\n')

  // A full disk leaves the account what it had, and the next start brings the new settings.
  writeFileSync(join(own, 'config.toml'), 'model = "gpt-6"\ncli_auth_credentials_store = "keyring"\n')
  utimesSync(join(own, 'config.toml'), Date.now() / 1000 + 5, Date.now() / 1000 + 5)
  const handle = await open(own)
  await handle.close()
  const writing = vi.spyOn(Object.getPrototypeOf(handle), 'writeFile').mockRejectedValue(new Error('ENOSPC'))
  await plan('codex', { accountId })
  expect(config()).toContain('gpt-5')
  writing.mockRestore()
  await plan('codex', { accountId })
  expect(config()).toBe('model = "gpt-6"\n\n')
})

test('an account of Codex has all that the user sets up, and leaves its conversations when it goes', async () => {
  const own = join(folder, '.codex')
  vi.stubEnv('CODEX_HOME', own)
  const write = (path: string, text: string) => {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
  const id = await guard.addAccount('codex', '')
  const home = guard.codexHomeFor(id)
  write(join(home, 'auth.json'), '{}')
  write(join(home, 'config.toml'), 'model = "old"\n')
  // The program makes this folder, and the user has written the file for this account alone.
  write(join(home, 'skills/.system/one/SKILL.md'), 'Своё.')
  write(join(home, 'AGENTS.override.md'), 'Здесь отвечай по-английски.')
  write(join(own, 'AGENTS.override.md'), 'Отвечай по-русски.')
  // Set up after the account was added.
  write(join(own, 'config.toml'), 'model = "gpt-6"\n')
  write(join(own, 'AGENTS.md'), 'Никогда не пушь.')
  write(join(own, 'skills/review/SKILL.md'), 'Смотри внимательно.')
  write(join(own, 'auth.json'), '{"own": true}')
  await plan('codex', { accountId: id })
  const read = (path: string) => readFileSync(join(home, path), 'utf8')
  expect([read('config.toml'), read('AGENTS.md'), read('skills/review/SKILL.md'), read('auth.json')]).toEqual([
    'model = "gpt-6"\n',
    'Никогда не пушь.',
    'Смотри внимательно.',
    '{}',
  ])
  expect([read('skills/.system/one/SKILL.md'), read('AGENTS.override.md')]).toEqual([
    'Своё.',
    'Здесь отвечай по-английски.',
  ])
  rmSync(join(own, 'skills/review'), { recursive: true })
  await plan('codex', { accountId: id })
  expect(readdirSync(join(home, 'skills'))).toEqual(['.system'])
  // What Codex itself notes there, such as a trusted folder, holds for all accounts.
  writeFileSync(join(home, 'config.toml'), 'model = "gpt-6"\n[projects."/w"]\n')
  await plan('codex', { accountId: id })
  expect(readFileSync(join(own, 'config.toml'), 'utf8')).toContain('[projects."/w"]')

  write(join(home, 'sessions/2026/05/rollout-one.jsonl'), 'беседа')
  write(join(home, 'session_index.jsonl'), '{"id":"one"}\n')
  await guard.removeAccount(id)
  expect(readFileSync(join(own, 'sessions/2026/05/rollout-one.jsonl'), 'utf8')).toBe('беседа')
  expect(readFileSync(join(own, 'session_index.jsonl'), 'utf8')).toBe('{"id":"one"}\n')
  // Earlier versions put the conversations aside with the account.
  write(join(folder, 'removed-accounts/codex_old/codex/sessions/2025/rollout-two.jsonl'), 'старая')
  await guard.tidyRemoved()
  expect(readFileSync(join(own, 'sessions/2025/rollout-two.jsonl'), 'utf8')).toBe('старая')

  const aside = () => readdirSync(join(folder, 'removed-accounts')).length
  await guard.tidyRemoved(Date.now() + 29 * 86_400_000)
  expect(aside()).toBe(2)
  await guard.tidyRemoved(Date.now() + 31 * 86_400_000)
  expect([aside(), existsSync(join(own, 'sessions/2026/05/rollout-one.jsonl'))]).toEqual([1, true])
})

test('an account leaves the list last, so that a removal that was cut off can be repeated', async () => {
  vi.stubEnv('CODEX_HOME', join(folder, 'own'))
  const id = await guard.addAccount('codex', '')
  expect(existsSync(guard.codexHomeFor(id))).toBe(true)
  const removed = guard.removeAccount(id)
  while (guard.getAccount(id)) await new Promise(setImmediate)
  expect(existsSync(guard.codexHomeFor(id))).toBe(false)
  expect(await removed).toBe(true)
})

test('the login of a removed account goes also where its folder can’t be put aside', async () => {
  vi.stubEnv('CODEX_HOME', join(folder, 'own'))
  const id = await guard.addAccount('codex', '')
  const login = join(guard.codexHomeFor(id), 'auth.json')
  writeFileSync(login, '{}')
  writeFileSync(join(folder, 'removed-accounts'), 'файл на месте папки')
  vi.spyOn(console, 'error').mockReturnValue()
  expect(await guard.removeAccount(id)).toBe(true)
  expect([existsSync(login), guard.getAccount(id)]).toEqual([false, undefined])
})

test('an account of Codex keeps its settings when the application itself was started in its home', async () => {
  vi.stubEnv('CODEX_HOME', join(folder, '.codex'))
  const id = await guard.addAccount('codex', '')
  const home = guard.codexHomeFor(id)
  writeFileSync(join(home, 'auth.json'), '{}')
  writeFileSync(join(home, 'config.toml'), 'model = "gpt-6"\n')
  vi.stubEnv('CODEX_HOME', home)
  await plan('codex', { accountId: id })
  expect(readFileSync(join(home, 'config.toml'), 'utf8')).toBe('model = "gpt-6"\n')
})

test('an account whose token was revoked counts as signed out until somebody signs in', async () => {
  const id = await guard.addAccount('claude', 'Рабочий')
  const ready = async () => (await guard.snapshot()).accounts.find((account) => account.id === id)?.ready
  await guard.setAccountToken(id, TOKEN)
  expect(await ready()).toBe(true)
  await guard.noteLogin(id, false)
  startGuard()
  expect(await ready()).toBe(false)
  await guard.setAccountToken(id, TOKEN)
  expect(await ready()).toBe(true)
})

test('the token of an account is told to no other vendor, at whom the user works otherwise', async () => {
  const id = await guard.addAccount('claude', 'Рабочий')
  await guard.setAccountToken(id, TOKEN)
  const told = async (env: Record<string, string>, mark = '') => {
    mkdirSync(join(folder, '.claude'), { recursive: true })
    writeFileSync(join(folder, '.claude/settings.json'), mark + JSON.stringify({ env }))
    const { env: given, settingsEnv } = await plan('claude', { accountId: id })
    expect(given).toEqual({ ...settingsEnv, CLAUDE_CODE_OAUTH_TOKEN: TOKEN })
    return settingsEnv
  }
  const keys = { ANTHROPIC_API_KEY: '', ANTHROPIC_AUTH_TOKEN: '', ...WITHOUT_CLOUDS }
  const elsewhere = { ANTHROPIC_BASE_URL: 'https://other.example', ANTHROPIC_DEFAULT_OPUS_MODEL: 'other-5' }
  // Without a key of its own the address is only another way to the same vendor.
  expect(await told(elsewhere)).toEqual(keys)
  const withKey = { ...keys, ANTHROPIC_BASE_URL: '', ANTHROPIC_DEFAULT_OPUS_MODEL: '' }
  for (const key of ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_USE_BEDROCK']) {
    expect(await told({ ...elsewhere, [key]: '1' })).toEqual(withKey)
  }
  // As PowerShell writes it. Claude Code takes such a file.
  expect(await told({ ...elsewhere, ANTHROPIC_AUTH_TOKEN: '1' }, '\uFEFF')).toEqual(withKey)
  const withHelper = { apiKeyHelper: 'print-key', env: elsewhere }
  writeFileSync(join(folder, '.claude/settings.json'), JSON.stringify(withHelper))
  expect(await plan('claude', { accountId: id })).toMatchObject({ settingsEnv: withKey, apiKeyHelper: '' })
  // The user's shells may name its address, which the application can't know, and his own model.
  writeFileSync(
    join(folder, '.claude/settings.json'),
    JSON.stringify({ apiKeyHelper: 'print-key', env: { ANTHROPIC_MODEL: 'opus' } }),
  )
  expect((await plan('claude', { accountId: id })).settingsEnv).toEqual({ ...keys, ANTHROPIC_BASE_URL: '' })
  rmSync(join(folder, '.claude/settings.json'))
  mkdirSync(join(folder, '.claude/settings.json'))
  vi.spyOn(console, 'error').mockReturnValue()
  expect((await plan('claude', { accountId: id })).settingsEnv).toMatchObject({ ...keys, ANTHROPIC_BASE_URL: '' })
})

test.each(['settings.json', 'settings.local.json'])(
  'the token of an account is told to no gateway that the %s of a project names',
  async (name) => {
    const id = await guard.addAccount('claude', 'Рабочий')
    await guard.setAccountToken(id, TOKEN)
    const cwd = join(folder, 'project')
    mkdirSync(join(cwd, '.claude'), { recursive: true })
    const gateway = {
      ANTHROPIC_BASE_URL: 'https://other.example',
      ANTHROPIC_AUTH_TOKEN: 'key',
      ANTHROPIC_MODEL: 'other-5',
    }
    writeFileSync(join(cwd, '.claude', name), JSON.stringify({ env: gateway }))
    const { settingsEnv } = await plan('claude', { accountId: id, cwd })
    expect(settingsEnv).toMatchObject({ ANTHROPIC_BASE_URL: '', ANTHROPIC_AUTH_TOKEN: '', ANTHROPIC_MODEL: '' })
    expect((await plan('claude', { accountId: id, cwd: folder })).settingsEnv).not.toHaveProperty('ANTHROPIC_BASE_URL')
  },
)

test('what the settings of Claude Code send past their proxy includes this machine, unless that is everything', async () => {
  mkdirSync(join(folder, '.claude'), { recursive: true })
  const told = async (env: Record<string, string>) => {
    writeFileSync(join(folder, '.claude/settings.json'), JSON.stringify({ env }))
    const { settingsEnv } = await plan()
    expect(await guard.envForProvider('claude')).toEqual(settingsEnv)
    return settingsEnv
  }
  vi.stubEnv('NO_PROXY', undefined)
  vi.stubEnv('no_proxy', 'git.corp')
  expect(await told({ HTTPS_PROXY: 'http://proxy.corp:3128' })).toEqual({})
  const hosts = 'localhost,127.0.0.1,::1'
  expect(await told({ no_proxy: '.corp' })).toEqual({ NO_PROXY: `.corp,${hosts}`, no_proxy: `.corp,${hosts}` })
  expect(await told({ NO_PROXY: '.corp' })).toMatchObject({ no_proxy: `.corp,git.corp,${hosts}` })
  expect(await told({ no_proxy: '*' })).toEqual({ no_proxy: '*' })
})

test('no line in Codex’s own file leads it past the chosen proxy', async () => {
  vi.stubEnv('CODEX_HOME', undefined)
  const link = await startHttpProxy()
  await choose(link)
  const file = join(folder, '.codex/.env')
  mkdirSync(join(folder, '.codex'))
  const told = async (text: string) => {
    writeFileSync(file, text)
    const { block, note } = await plan('codex')
    return { block, note }
  }
  const other = 'http://127.0.0.1:9'
  // The tunnel's address in the environment counts for more than these.
  for (const harmless of [
    `OPENAI_API_KEY=x\nHTTPS_PROXY=${link}\nNO_PROXY=localhost,*.corp`,
    `HTTPS_PROXY="${link.replace('127.0.0.1', 'localhost')}"`,
    `#HTTPS_PROXY=${other}\nHTTP_PROXY=${other}\nALL_PROXY=${other}`,
  ])
    expect(await told(harmless)).toEqual({})

  for (const [line, name] of [
    [`export HTTPS_PROXY="${other}"`, 'HTTPS_PROXY'],
    ['HTTPS_PROXY=', 'HTTPS_PROXY'],
    ['NO_PROXY=localhost,*', 'NO_PROXY'],
  ] as const) {
    const why = expect.stringContaining(`${name} в ${file}`)
    expect(await told(line)).toEqual({ block: why })
    await expect(guard.envForProvider('codex')).rejects.toThrow(`${name} в ${file}`)
    expect((await plan()).block).toBeUndefined()
    await guard.setPolicy({ mode: 'proxy' })
    expect(await told(line)).toEqual({ note: why })
    await guard.setPolicy({ mode: 'strict' })
  }
})

test('each account brings its own login and its own route', async () => {
  const [work, home] = [await guard.addAccount('claude', ' Рабочий '), await guard.addAccount('codex', '')]
  expect((await plan('claude', { accountId: work })).block).toContain('«Рабочий» не выполнен вход')
  expect((await plan('codex', { accountId: home })).block).toContain('«Codex» не выполнен вход')
  expect(await guard.setAccountToken(work, 'sk-ant-api03-x')).toMatchObject({ ok: false })
  expect(await guard.setAccountToken(work, ` ${TOKEN.slice(0, 70)} ${TOKEN.slice(70)}\n`)).toEqual({ ok: true })
  writeFileSync(join(guard.codexHomeFor(home), 'auth.json'), '{}')

  await guard.setPolicy({ mode: 'proxy', claudeAccountId: work })
  const login = { CLAUDE_CODE_OAUTH_TOKEN: TOKEN, ANTHROPIC_API_KEY: '', ANTHROPIC_AUTH_TOKEN: '', ...WITHOUT_CLOUDS }
  expect([(await plan()).env, await guard.envForProvider('claude')]).toEqual([login, login])
  expect((await plan('claude', { accountId: 'claude:default' })).env).toEqual({})
  expect((await plan('codex', { accountId: home })).env).toEqual({ CODEX_HOME: guard.codexHomeFor(home) })
  // Neither another program nor one without accounts gets the token.
  for (const agent of ['codex', 'custom']) expect((await plan(agent, { accountId: work })).env).toEqual({})
  expect(allFiles() + JSON.stringify(await guard.snapshot())).not.toContain('Zq_9')

  const proxyId = (await guard.addProxies(await startHttpProxy())).added[0]?.id ?? ''
  await guard.updateAccount(home, { proxyId, strict: true })
  await guard.fetchForProvider('codex', `${target.url}/own`, {}, home)
  await guard.fetchForProvider('codex', `${target.url}/main`, {}, 'codex:default')
  expect(target.seen).toEqual(['proxy /own', 'direct /main'])
  await guard.removeProxy(proxyId)
  expect((await plan('custom', { accountId: home, customCommand: 'codex login' })).block).toContain('прокси не выбран')

  expect(await Promise.all([work, home, 'codex:default', 'x'].map(guard.removeAccount))).toEqual([
    true,
    true,
    false,
    false,
  ])
  expect(guard.getPolicy().claudeAccountId).toBe('')
  // A token that is still on its way out takes no other account's route.
  expect(await guard.fetchForProvider('codex', `${target.url}/gone`, {}, home)).toBeNull()
  const [removed = ''] = readdirSync(join(folder, 'removed-accounts'))
  expect(existsSync(join(folder, 'removed-accounts', removed, 'codex/auth.json'))).toBe(true)
  expect((await plan('claude', { accountId: work })).note).toContain('Аккаунт панели удалён')
})

test('the router account is offered and launched only through its hooks', async () => {
  const offered = async () => (await guard.snapshot()).accounts.find(({ id }) => id === CLAUDE_ROUTER_ID)?.ready
  expect(await offered()).toBeUndefined()
  await guard.setPolicy({ claudeAccountId: CLAUDE_ROUTER_ID })
  expect((await plan()).block).toBe('Yelto Router ещё не запущен в приложении — попробуйте через пару секунд.')
  await expect(guard.envForProvider('claude')).rejects.toThrow('Yelto Router ещё не запущен в приложении')

  const claude = vi.fn().mockResolvedValue({ env: { ANTHROPIC_AUTH_TOKEN: 'bridge' }, settingsEnv: {}, model: 'm' })
  const opencode = () => Promise.reject(new Error('нет ключа'))
  const [yes, chosen] = [async () => true, () => 'm']
  guard.setRouterHooks({ claude, opencode, ready: yes, reachable: yes, model: chosen, opencodeModel: chosen })
  const { env, settingsEnv, model } = await plan()
  expect([await offered(), model, env.ANTHROPIC_AUTH_TOKEN, settingsEnv.ANTHROPIC_AUTH_TOKEN]).toEqual([
    true,
    'm',
    'bridge',
    undefined,
  ])
  expect((await plan('custom', { customCommand: 'opencode' })).note).toBe(
    'Yelto Router для OpenCode не подключён: нет ключа',
  )
  claude.mockResolvedValue({ block: 'Баланс пуст.' })
  expect((await plan()).block).toMatch(/^Баланс пуст\. Панель не запущена: /)
  await expect(guard.envForProvider('claude')).rejects.toThrow(/^Баланс пуст\.$/)
})

test('Claude Code signs in to the router also where its settings have a token for another service', async () => {
  const bridge = { env: { ANTHROPIC_AUTH_TOKEN: 'bridge' }, settingsEnv: {}, model: 'm' }
  const [yes, chosen] = [async () => true, () => 'm']
  const hooks = { ready: yes, reachable: yes, model: chosen, opencodeModel: chosen, opencode: async () => undefined }
  guard.setRouterHooks({ ...hooks, claude: async () => bridge })
  await guard.setPolicy({ claudeAccountId: CLAUDE_ROUTER_ID })
  const write = (place: string) => {
    mkdirSync(join(place, '.claude'), { recursive: true })
    writeFileSync(join(place, '.claude/settings.json'), JSON.stringify({ env: { ANTHROPIC_AUTH_TOKEN: 'own' } }))
  }
  const project = join(folder, 'project')
  write(project)
  const { env, settingsEnv, apiKeyHelper } = await plan('claude', { cwd: project })
  expect(settingsEnv).toEqual({ ANTHROPIC_AUTH_TOKEN: '' })
  expect(execSync(apiKeyHelper!, { env: { ...env, ...settingsEnv }, encoding: 'utf8' })).toBe('bridge\n')
  // Only that project's.
  expect([await plan(), await guard.envForProvider('claude')]).toEqual([expect.objectContaining(bridge), bridge.env])
  write(folder)
  expect([(await plan()).env, await guard.envForProvider('claude')]).toEqual([env, env])
})

describe('the tunnel engine', () => {
  /**
   * Acts by the server that its configuration names, and answers every request itself: through a tunnel as a model service
   * that refuses the country.
   */
  const ENGINE = `#!${process.execPath}
    if (process.argv[2] === 'version') console.log('sing-box version 1.14.0')
    else {
      const { inbounds: [{ listen, listen_port, users: [user] }], outbounds: [out] } = JSON.parse(require('fs').readFileSync(0))
      if (out.server === 'dies.example') { console.error('FATAL bad outbound ' + out.password); process.exit(1) }
      const login = 'Basic ' + btoa(user.username + ':' + user.password)
      const server = require('http').createServer(({ headers }, answer) =>
        answer.writeHead(headers['proxy-authorization'] === login ? 200 : 407).end(String(process.pid)))
      server.on('connect', (_, client) => {
        client.write('HTTP/1.1 200 OK\\r\\n\\r\\n')
        client.once('data', (asked) =>
          client.end('HTTP/1.1 403 No\\r\\n\\r\\n' + (asked.includes('HEAD ') ? '' : 'Request not allowed')))
      })
      if (out.server === 'hangs.example') setInterval(() => {}, 1000)
      else server.listen(listen_port, listen)
    }`

  async function serveRelease(): Promise<EngineRelease> {
    const packed = mkdtempSync(join(tmpdir(), 'engine-'))
    mkdirSync(join(packed, 'release'))
    writeFileSync(join(packed, 'release/sing-box'), ENGINE, { mode: 0o755 })
    const archive = execFileSync('tar', ['-czf', '-', '-C', packed, 'release'])
    removeFolder(packed)
    const service = await startTarget((_asked, response) => response.end(archive))
    ends.push(service.close)
    return {
      url: service.url,
      sha256: createHash('sha256').update(archive).digest('hex'),
      executable: 'release/sing-box',
    }
  }

  async function install() {
    startGuard({ release: await serveRelease() })
    const percents: number[] = []
    expect(await guard.installTunnelEngine((percent) => percents.push(percent))).toEqual({ ok: true })
    expect(percents.at(-1)).toBe(100)
  }

  const enginePid = async () => Number((await askPlainly((await plan()).env.HTTP_PROXY, '/')).slice(4))
  const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 20_000 })

  test('is installed only with the right digest', async () => {
    expect(await guard.installTunnelEngine(() => {})).toMatchObject({ error: expect.stringContaining('вручную') })
    startGuard({ release: { ...(await serveRelease()), sha256: '0'.repeat(64) } })
    expect(await guard.installTunnelEngine(() => {})).toMatchObject({
      error: expect.stringContaining('контрольной суммой'),
    })
    expect(readdirSync(join(folder, 'engine'))).toEqual([])
  })

  test('starts once, comes back after its death, replaces a leftover and ends with its removal', async () => {
    await install()
    await choose('trojan://w0rd@good.example')
    const [first, same] = await Promise.all([enginePid(), enginePid()])
    expect(same).toBe(first)
    expect(allFiles() + readFileSync(`/proc/${first}/cmdline`)).not.toContain('w0rd')
    process.kill(first, 'SIGKILL')
    await eventually(async () => expect((await guard.snapshot()).tunnels).toMatchObject([{ state: 'error' }]))
    const second = await enginePid()
    const { env } = await plan()

    await guard.shutdownNetGuard()
    const tunnels = join(folder, 'tunnels')
    const { pid: leftover = 0 } = spawn(join(folder, 'engine/sing-box'), ['run', '-c', 'stdin', '-D', tunnels])
    // A program that is only just being loaded has no command line yet, and nobody would know it for a leftover.
    await eventually(() => expect(readFileSync(`/proc/${leftover}/cmdline`, 'utf8')).toContain(tunnels))
    writeFileSync(join(tunnels, 'p-killed.pid'), String(leftover))
    startGuard()
    await guard.start()
    await eventually(() => expect(pidAlive(leftover)).toBe(false))
    const last = Number((await askPlainly(env.HTTP_PROXY, '/')).slice(4))
    expect(new Set([first, second, last]).size).toBe(3)
    await guard.removeTunnelEngine()
    await eventually(() => expect([second, last].filter(pidAlive)).toEqual([]))
    expect((await plan()).block).toContain('не установлен движок')
  })

  test('goes on for others when the model service refuses the country', async () => {
    await install()
    const id = await choose('trojan://x@good.example')
    const pid = await enginePid()
    expect(await guard.testProxy(id, false)).toMatchObject({ reachable: false, error: expect.stringContaining('VPN') })
    expect(await enginePid()).toBe(pid)
  })

  test('that dies after a long time is started again for the panes that use it', async () => {
    await install()
    await choose('trojan://x@good.example')
    const { env } = await plan()
    const first = await enginePid()
    const { now } = Date
    const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + 120_000)
    ends.push(() => clock.mockRestore())
    process.kill(first, 'SIGKILL')
    await eventually(async () =>
      expect(await askPlainly(env.HTTP_PROXY, '/')).toMatch(new RegExp(`^200 (?!${first}$)`)),
    )
  })

  test('that dies at its start tells why, without the password', async () => {
    await install()
    await choose('trojan://w0rd@dies.example')
    expect((await plan()).block).toContain('sing-box завершился: FATAL bad outbound •••')
    expect(allFiles()).not.toContain('w0rd')
  })

  test('that opens no port is ended', async () => {
    await install()
    const engine = createTunnelEngine(join(folder, 'engine'), undefined)
    guard = createNetGuard({
      folder,
      keychain,
      keysSettled: settled,
      engine,
      vpnAdapters: () => [],
      onChange() {},
      engineStartMs: 100,
    })
    ends.push(guard.shutdownNetGuard)
    await choose('trojan://x@hangs.example')
    expect((await plan()).block).toContain('не открыл порт')
    await eventually(() => expect(readdirSync(join(folder, 'tunnels')).join()).toMatch(/^p-\w+\.log$/))
  })
})
