import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createMemoryKeychain } from '#desktop'
import type { StateStore } from '#main/base/platform'
import { createTestTerminals, TestPage, type TestTerminals, testSettings } from '#main/programs/terminals/testing'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createNetwork, type Network } from './subsystem.ts'

let folder: string
let page: TestPage
let terminals: TestTerminals
let network: Network
const loadState = vi.fn<StateStore['loadState']>()

beforeEach(() => {
  loadState.mockRejectedValue(new Error('unreadable'))
  folder = mkdtempSync(join(tmpdir(), 'network-'))
  vi.stubEnv('YELTO_DATA_DIR', folder)
  page = new TestPage()
  terminals = createTestTerminals([page])
  network = startNetwork()
  terminals.stages.push(network.stages.plan)
})

const startNetwork = () =>
  createNetwork({
    settings: testSettings(),
    shell: { broadcast() {} },
    stored: {
      on: () => () => {},
      keysSettled: async () => {},
      keychain: createMemoryKeychain(),
      state: { loadState },
    },
    terminals,
  })

afterEach(async () => {
  await terminals.shutdown()
  for (const { run } of network.quit.kills) await run()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 20_000 })
const told = (text: string) => eventually(() => expect(JSON.stringify(page.sent)).toContain(text))
const start = (agent: string, customCommand: string, accountId?: string, byUser?: boolean) =>
  terminals.requests['pty:spawn']({
    paneId: 'p',
    workspaceId: 'w',
    cwd: folder,
    agent,
    customCommand,
    accountId,
    byUser,
  })

test('a pane that was refused for want of the VPN is told of when it can start, unless it has started by then', async () => {
  const back: string[] = []
  network.on('vpnBack', (paneId) => back.push(paneId))
  const demand = (requireVpn: boolean) => network.requests['net:setPolicy']({ requireVpn })
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const refuse = async (paneId: string) => {
    const launch = { options: { paneId, agent: 'claude', cwd: folder }, extras: { env: {}, settingsEnv: {} } }
    expect(await network.stages.plan.run(launch as never)).toMatchObject({ refuse: expect.stringContaining('VPN') })
  }
  await demand(true)
  for (const paneId of ['p', 'closed']) await refuse(paneId)
  terminals.requests['scrollback:delete']('closed')
  vi.advanceTimersByTime(60_000)
  expect(back).toEqual([])
  await demand(false)
  vi.advanceTimersByTime(60_000)
  expect([back, vi.getTimerCount()]).toEqual([['p'], 0])
})

test('an account in use is not removed, also when the saved state cannot be read', async () => {
  const id = await network.requests['net:addAccount']('codex', '')
  start('custom', 'sleep 60; : login', id)
  await eventually(() => expect(terminals.has('p')).toBe(true))
  await expect(network.requests['net:removeAccount'](id)).rejects.toThrow('Аккаунт используют запущенные панели (1).')
  terminals.requests['pty:kill']({ paneId: 'p' })
  await eventually(() => expect(terminals.has('p')).toBe(false))
  expect(await network.requests['net:removeAccount'](id)).toBe(true)
})

test('an account is not removed while a pane that sleeps would go on in another one', async () => {
  const id = await network.requests['net:addAccount']('claude', 'Заказчик')
  const save = (agent: string) =>
    loadState.mockResolvedValue({
      workspaces: [{ name: 'Магазин', panes: [{ id: 'asleep', agent, accountId: id }] }],
    } as never)
  save('claude')
  await expect(network.requests['net:removeAccount'](id)).rejects.toThrow('у спящих панелей в воркспейсах: «Магазин»')
  // A pane in which somebody has signed in to the account may stay open.
  save('custom')
  expect(await network.requests['net:removeAccount'](id)).toBe(true)
})

test('another choice for its folder reaches a pane also when the application has crashed meanwhile', async () => {
  start('custom', 'sleep 60')
  await eventually(() => expect(terminals.has('p')).toBe(true))
  network.noteChoice('p', 'custom', { root: folder, chosen: 'vpn', lacksKeys: true })
  for (const { run } of network.quit.kills) await run()
  network = startNetwork()
  let now = 'vpn'
  network.followPanes(({ root, chosen, lacksKeys }) => root === folder && lacksKeys === true && chosen !== now)
  expect(network.panesBehind()).toEqual([])
  now = 'other'
  expect(network.panesBehind()).toEqual(['p'])
})

test('a pane of Codex goes over to another account that is signed in, and not for a new token of its own', async () => {
  const id = await network.requests['net:addAccount']('codex', 'Второй')
  vi.stubEnv('CODEX_HOME', join(folder, 'codex'))
  mkdirSync(join(folder, 'codex'))
  start('custom', 'sleep 60')
  await eventually(() => expect(terminals.has('p')).toBe(true))
  for (const [accountId, home] of [
    [undefined, join(folder, 'codex')],
    [id, network.codexHomeFor(id)],
  ] as const) {
    const signIn = (account_id: string, access_token: string) =>
      writeFileSync(join(home, 'auth.json'), JSON.stringify({ tokens: { account_id, access_token } }))
    signIn('first', 'a')
    const options = { paneId: 'p', agent: 'codex', cwd: folder, accountId }
    await network.stages.plan.run({ options, extras: { env: {}, settingsEnv: {} } } as never)
    signIn('first', 'b')
    expect(network.panesBehind()).toEqual([])
    // Codex empties the file before it writes.
    writeFileSync(join(home, 'auth.json'), '')
    expect(network.panesBehind()).toEqual([])
    signIn('second', 'c')
    expect(network.panesBehind()).toEqual(['p'])
    // The user has ended it, and may have started another one by now.
    terminals.mirror.feed('p', '\x1b]0;\x07')
    await eventually(() => expect(network.panesBehind()).toEqual([]))
  }
})

test.each(['; echo done; sleep 60', ''])('a Codex login is noticed by its file%s', async (then) => {
  const id = await network.requests['net:addAccount']('codex', 'Второй')
  start('custom', `echo {} > '${network.codexHomeFor(id)}/auth.json'${then}; : login`, id)
  await told('Вход в аккаунт «Второй» сохранён')
})

test('a pane for a sign-in that was left open does not begin it again by itself: Codex would sign the account out', async () => {
  const id = await network.requests['net:addAccount']('codex', 'Второй')
  const login = join(network.codexHomeFor(id), 'auth.json')
  const signIn = `rm -f '${login}'; echo {} > '${login}'; : login`
  start('custom', signIn, id)
  await told('Вход в аккаунт «Второй» сохранён')
  await eventually(() => expect(terminals.has('p')).toBe(false))
  page.sent.length = 0
  start('custom', signIn, id)
  await told('Вход в аккаунт «Второй» уже сохранён')
  expect(terminals.has('p')).toBe(false)
  start('custom', signIn, id, true)
  await told('Вход в аккаунт «Второй» сохранён')
})

test('who has switched the terminal pool on is not sent out without it', async () => {
  const pool = { enabled: true, profileId: 'default', computer: hostname() }
  writeFileSync(join(folder, 'claude-terminal-pool.json'), JSON.stringify(pool))
  start('claude', '')
  await told('Claude Pool: ')
  expect(terminals.has('p')).toBe(false)
})

test('who has a subscription pays by an exported key only where he has allowed it, or will be asked', async () => {
  const key = `sk-ant-api03-${'x'.repeat(20)}-for-my-own-scripts`
  vi.stubEnv('ANTHROPIC_API_KEY', key)
  vi.stubEnv('CLAUDE_CONFIG_DIR', folder)
  const write = (file: string, content: object) => writeFileSync(join(folder, file), JSON.stringify(content))
  const keyIn = (env: Record<string, string> | null) => env?.ANTHROPIC_API_KEY ?? key
  /** The keys that a pane, a chat and a single question get. */
  async function given() {
    const extras = { env: {}, settingsEnv: {} }
    await network.stages.plan.run({ options: { paneId: 'p', agent: 'claude' }, extras } as never)
    const { env } = await network.planSpawn({ paneId: 'chat', agent: 'claude' })
    return [extras.env, env, await network.envForProvider('claude')].map(keyIn)
  }
  // It is his only sign-in.
  expect(await given()).toEqual([key, key, key])
  write('.credentials.json', { claudeAiOauth: { accessToken: 'subscription' } })
  expect(await given()).toEqual([key, '', ''])
  write('settings.json', { env: { ANTHROPIC_BASE_URL: 'https://other.example' } })
  expect(await given()).toEqual([key, key, key])
  // Also a project's gateway with a key of its own gets none that is meant for another vendor.
  for (const own of [{ env: { ANTHROPIC_AUTH_TOKEN: 'own' } }, { apiKeyHelper: 'print-key' }]) {
    write('settings.json', { ...own, env: { ...own.env, ANTHROPIC_BASE_URL: 'https://other.example' } })
    expect(await given()).toEqual([key, '', ''])
  }
  write('settings.json', {})
  write('.claude.json', { customApiKeyResponses: { approved: [], rejected: [key.slice(-20)] } })
  expect(await given()).toEqual([key, '', ''])
  write('.claude.json', { customApiKeyResponses: { approved: [key.slice(-20)], rejected: [] } })
  expect(await given()).toEqual([key, key, key])
})

test('an agent does not start on a way that the user has closed since it was planned', async () => {
  let isStrict = false
  const choose = async () => void (isStrict && (await network.setPolicy({ mode: 'strict' })))
  terminals.stages.push({ name: 'slow', run: choose }, network.stages.way)
  start('custom', 'sleep 60')
  await eventually(() => expect(terminals.has('p')).toBe(true))
  terminals.requests['pty:kill']({ paneId: 'p' })
  await eventually(() => expect(terminals.has('p')).toBe(false))
  isStrict = true
  start('custom', 'sleep 60')
  await told('Защита сети изменилась')
  expect(terminals.has('p')).toBe(false)
})

test('a tunnel that is not up yet, or no longer, is still a way out for the programs that use it', async () => {
  const { added } = await network.requests['net:addProxies']('http://127.0.0.1:9', '')
  await network.setPolicy({ mode: 'strict', defaultProxyId: added[0]!.id })
  await network.planSpawn({ paneId: 'p', agent: 'claude' })
  const [, tunnel] = network.waysLeft()!
  expect(tunnel).toMatch(/^http:\/\/127\.0\.0\.1:2\d{4}$/)
  const restarted = startNetwork()
  expect(restarted.waysLeft()).toContain(tunnel)
  await restarted.requests['net:removeProxy'](added[0]!.id)
  expect(restarted.waysLeft()).not.toContain(tunnel)
})
