import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { ownService } from '#main/programs/network'
import { createVendorOnline, type VendorOnlineDeps } from './vendor-online.ts'

let home = ''
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'home-'))
  for (const name of ['CLAUDE_CONFIG_DIR', 'CODEX_HOME']) vi.stubEnv(name, home)
  vi.stubEnv('ANTHROPIC_BASE_URL', undefined)
})

test.each([
  { name: 'on an account of its own', harness: 'claude', used: 'claude:two', asked: 'claude:two' },
  { name: 'started by hand where the other one ran', harness: 'codex', used: 'claude:two', asked: 'codex:default' },
  { name: 'started by hand in a terminal', harness: 'claude', used: undefined, asked: 'claude:default' },
] as const)('a program $name is looked for on the route that it uses', async ({ harness, used, asked }) => {
  const fetchForProvider = vi.fn(async (): Promise<Response | null> => new Response('', { status: 404 }))
  const getAccount = (id: string) => (id ? { id, provider: 'claude' } : undefined)
  const online = createVendorOnline({
    networkUp: () => true,
    network: { accountOfPane: () => used, getAccount, fetchForProvider } as unknown as VendorOnlineDeps['network'],
    endpoints: { claude: 'http://claude.test', codex: 'http://codex.test' },
    ownService,
  })
  expect(await online('p', harness)).toBe(true)
  const request = [harness, `http://${harness}.test`, expect.objectContaining({ method: 'HEAD' }), asked]
  expect(fetchForProvider.mock.calls).toEqual([request])
  fetchForProvider.mockResolvedValue(null)
  expect(await online('p', harness)).toBe(false)
})

test('of a program that may use any service nobody can tell while no known one answers', async () => {
  const up = new Set(['http://codex.test'])
  const fetchForService = async (url: string) => (up.has(url) ? new Response('') : Promise.reject(new Error('offline')))
  const online = createVendorOnline({
    networkUp: () => true,
    network: { fetchForService } as unknown as VendorOnlineDeps['network'],
    endpoints: { claude: 'http://claude.test', codex: 'http://codex.test' },
    ownService,
  })
  expect(await online('p', 'opencode')).toBe(true)
  up.clear()
  expect(await online('p', 'opencode')).toBeUndefined()
})

test.each([
  ['claude', 'claude:default', 'settings.json', '{"env":{"ANTHROPIC_BASE_URL":"https://gate.corp/llm"}}', true],
  ['claude', 'claude:default', 'settings.json', '{"env":{"ANTHROPIC_BASE_URL":"http://127.0.0.1:4000"}}', false],
  ['claude', 'claude:two', 'settings.json', '{"env":{"ANTHROPIC_BASE_URL":"https://gate.corp/llm"}}', false],
  [
    'codex',
    'codex:default',
    'config.toml',
    'model_provider = "corp"\n[model_providers.corp]\nbase_url = "https://gate.corp/llm"',
    true,
  ],
] as const)("%s on %s is looked for at the company's gateway: %s %s → %s", async (harness, used, file, text, isOwn) => {
  writeFileSync(join(home, file), text)
  const fetchForProvider = vi.fn(async (): Promise<Response | null> => new Response(''))
  const getAccount = (id: string) => ({ id, provider: harness })
  const online = createVendorOnline({
    networkUp: () => true,
    network: { accountOfPane: () => used, getAccount, fetchForProvider } as unknown as VendorOnlineDeps['network'],
    endpoints: { claude: 'http://vendor.test', codex: 'http://vendor.test' },
    ownService,
  })
  await online('p', harness)
  const [[, asked]] = fetchForProvider.mock.calls as unknown as [[string, string]]
  expect(asked).toBe(isOwn ? 'https://gate.corp/llm' : 'http://vendor.test')
})

test.each([
  [undefined, 'SELF_SIGNED_CERT_IN_CHAIN', false],
  ['https://gate.corp', 'SELF_SIGNED_CERT_IN_CHAIN', true],
  ['https://gate.corp', 'ENOTFOUND', false],
])('a gateway whose certificate the company has signed is in reach: %s, %s → %s', async (own, code, isOnline) => {
  const failure = new TypeError('fetch failed', { cause: Object.assign(new Error(), { code }) })
  const online = createVendorOnline({
    networkUp: () => true,
    network: {
      accountOfPane: () => 'claude:default',
      getAccount: (id: string) => ({ id, provider: 'claude' }),
      fetchForProvider: () => Promise.reject(failure),
    } as unknown as VendorOnlineDeps['network'],
    endpoints: { claude: 'http://vendor.test', codex: 'http://vendor.test' },
    ownService: async () => own,
  })
  expect(await online('p', 'claude')).toBe(isOnline)
})
