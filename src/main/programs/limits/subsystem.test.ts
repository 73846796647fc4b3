import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Network } from '#main/programs/network'
import { testSettings } from '#main/programs/terminals/testing'
import { createTestShell } from '#main/window/shell/testing'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createLimits } from './subsystem.ts'

const MINUTE = 60_000
let home: string

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'limits-home-'))
  vi.stubEnv('YELTO_DATA_DIR', home)
  vi.stubEnv('CLAUDE_CONFIG_DIR', home)
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  removeFolder(home)
})

test('nobody is asked while the window is hidden or minimised, the screen locked, or the gauges are off', async () => {
  const settings = testSettings()
  const { shell, desktop, main } = await createTestShell(settings)
  // Without a route no program is started.
  const envForProvider = vi.fn(async () => null)
  const limits = createLimits({
    settings,
    shell,
    keys: { storedSecretEnv: () => ({}) },
    network: { envForProvider } as unknown as Network,
  })
  limits.start[0]?.run()
  main.show()
  const power = (...events: ('lock' | 'unlock' | 'suspend' | 'resume')[]) => {
    for (const event of events) desktop.power.emit(event)
  }
  const show = (limitsShow: boolean) => settings.adoptLoaded({ ...settings.current(), limitsShow })

  /** Whether the watch asked within the next minute. */
  const asks = async () => {
    envForProvider.mockClear()
    await vi.advanceTimersByTimeAsync(MINUTE)
    const asked = envForProvider.mock.calls.length > 0
    await limits.getLimits() // a look that is still under way would serve the next minute too
    return asked
  }
  expect(await asks()).toBe(true)
  for (const [rest, wake] of [
    [() => main.hide(), () => main.show()],
    [() => main.minimize(), () => main.restore()],
    [() => power('suspend'), () => power('resume')],
    // The computer sleeps behind a locked screen, and wakes up locked.
    [() => power('lock', 'suspend', 'resume'), () => power('unlock')],
    [() => show(false), () => show(true)],
  ] as const) {
    rest()
    expect(await asks()).toBe(false)
    wake()
    expect(await asks()).toBe(true)
  }
})

test('an account that has refused counts as used up until its reset, whatever its vendor says', async () => {
  const settings = testSettings()
  const report = { loggedIn: true, authMethod: 'claude.ai', apiProvider: 'firstParty', subscriptionType: 'max' }
  const claudeCmd = join(home, 'claude')
  writeFileSync(claudeCmd, `#!/bin/sh\necho '${JSON.stringify(report)}'\n`, { mode: 0o755 })
  writeFileSync(join(home, '.credentials.json'), JSON.stringify({ claudeAiOauth: { accessToken: 't' } }))
  settings.adoptLoaded({ ...settings.current(), claudeCmd })
  const limits = createLimits({
    settings,
    shell: (await createTestShell(settings)).shell,
    keys: { storedSecretEnv: () => ({}) },
    network: {
      planSpawn: async () => ({ env: {}, settingsEnv: {} }),
      fetchForProvider: async () => Response.json({ five_hour: { utilization: 20 } }),
    } as unknown as Network,
  })
  const main = { provider: 'claude' } as const
  const resetsAt = Date.now() + 60 * MINUTE
  expect(await limits.check(main)).toMatchObject({ status: 'available' })
  limits.noteRefusal(main, { kind: 'org', source: 'hook', resetsAt })
  limits.noteRefusal(main, { kind: 'model', model: 'Opus', source: 'hook', resetsAt: resetsAt + MINUTE })
  expect(await limits.check(main)).toMatchObject({ status: 'exhausted', retryAt: resetsAt })
  limits.noteServed({ ...main, model: 'sonnet' })
  expect(await limits.check({ ...main, model: 'sonnet' })).toMatchObject({ status: 'available' })
  expect(await limits.check({ ...main, model: 'opus' })).toMatchObject({ status: 'exhausted' })
  await limits.quit.saves[0]?.run()
})
