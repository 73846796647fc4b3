import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createUsageEvents } from './usage-events.ts'

let folder: string
let server: Server
let received: Record<string, unknown>[]
let success: boolean

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'usage-'))
  received = []
  success = true
  server = createServer(async (request, response) => {
    let body = ''
    for await (const piece of request) body += piece
    received.push({ url: request.url, ...JSON.parse(body) })
    response.end(JSON.stringify({ success }))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
})
afterEach(() => void server.close())

const events = (isEnabled = () => true) =>
  createUsageEvents({
    folder,
    isEnabled,
    apiBase: `http://127.0.0.1:${(server.address() as AddressInfo).port}/api`,
    version: '1.0.0',
    platform: 'linux',
  })

test('without consent nothing is sent and no id is made', async () => {
  const isEnabled = vi.fn(() => false)
  const { trackFunnel } = events(isEnabled)
  trackFunnel('app_open')
  trackFunnel('app_open')
  // The second event has its turn only when the first is done with.
  await vi.waitFor(() => expect(isEnabled).toHaveBeenCalledTimes(2))
  expect(received).toEqual([])
  expect(existsSync(join(folder, 'telemetry-id'))).toBe(false)
})

test('the first pane is reported until it is delivered, then never again', async () => {
  writeFileSync(join(folder, 'telemetry-id'), 'A0000000-0000-4000-8000-000000000000')
  const { trackFunnel } = events()
  success = false
  trackFunnel('first_pane_spawned')
  await vi.waitFor(() => expect(received).toHaveLength(1))
  success = true
  trackFunnel('first_pane_spawned')
  trackFunnel('first_pane_spawned')
  trackFunnel('app_open')
  await vi.waitFor(() => expect(received.map(({ event }) => event)).toContain('app_open'))
  expect(received.map(({ event }) => event)).toEqual(['first_pane_spawned', 'first_pane_spawned', 'app_open'])
  const id = readFileSync(join(folder, 'telemetry-id'), 'utf8')
  expect(id).toMatch(/^[0-9a-f-]{36}$/)
  expect(Object.keys(received[0]!).sort()).toEqual(['anon_id', 'event', 'platform', 'ts', 'url', 'version'])
  expect(received[0]).toMatchObject({ url: '/api?action=telemetry', anon_id: id, version: '1.0.0', platform: 'linux' })
})
