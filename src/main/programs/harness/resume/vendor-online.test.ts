import { expect, test, vi } from 'vitest'
import { createVendorOnline, type VendorOnlineDeps } from './vendor-online.ts'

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
  })
  expect(await online('p', 'opencode')).toBe(true)
  up.clear()
  expect(await online('p', 'opencode')).toBeUndefined()
})
