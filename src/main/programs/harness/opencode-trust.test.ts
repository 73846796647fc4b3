import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Launch } from '#main/programs/terminals'
import { createOpencodeTrust } from './opencode-trust.ts'

let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'opencode-trust-'))
  mkdirSync(join(folder, 'home'))
  vi.stubEnv('HOME', join(folder, 'home'))
  vi.stubEnv('YELTO_DATA_DIR', join(folder, 'data'))
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

function createPane(version: string, options: Partial<Launch['options']> = {}) {
  const customCommand = join(folder, `opencode-${version}`)
  writeFileSync(customCommand, `#!/bin/sh\necho ${version}\n`)
  chmodSync(customCommand, 0o755)
  const pane = { paneId: 'p1', workspaceId: 'w1', agent: 'custom', engineId: 'opencode', customCommand, cwd: folder }
  return { options: { ...pane, ...options }, extras: { env: {} }, background: false } as unknown as Launch
}

test.each([
  { version: '2.2.5', brings: 'opencode.json', outcome: 'noted' },
  { version: '1.19.5', brings: 'opencode.json', outcome: 'refused' },
  { version: '1.19.5', brings: 'AGENTS.md', outcome: 'started as usual' },
])('without the consent $version with $brings is $outcome', async ({ version, brings, outcome }) => {
  writeFileSync(join(folder, brings), '')
  const notePane = vi.fn()
  const stage = createOpencodeTrust(async () => false, notePane)
  const launch = createPane(version)
  const results = [await stage(launch), await stage(launch)]
  expect(results.map((result) => result !== undefined)).toEqual(Array(2).fill(outcome === 'refused'))
  expect(notePane).toHaveBeenCalledTimes(outcome === 'noted' ? 1 : 0)
  const switched = { OPENCODE_DISABLE_PROJECT_CONFIG: '1' }
  expect(launch.extras.env).toEqual(outcome === 'started as usual' ? {} : switched)
})

test('nobody is asked about a command of the user’s own, and an answer that never comes is a refusal', async () => {
  writeFileSync(join(folder, 'opencode.json'), '')
  const trusts = vi.fn(() => new Promise<boolean>(() => {}))
  const stage = createOpencodeTrust(trusts, vi.fn())
  await stage(createPane('2.2.5', { customCommand: 'opencode run build' }))
  expect(trusts).not.toHaveBeenCalled()

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const launch = createPane('2.2.5')
  const started = stage(launch)
  await vi.waitUntil(() => trusts.mock.calls.length > 0)
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  vi.useRealTimers()
  await started
  expect(launch.extras.env).toEqual({ OPENCODE_DISABLE_PROJECT_CONFIG: '1' })
})
