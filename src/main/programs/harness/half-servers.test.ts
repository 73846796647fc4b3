import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Launch } from '#main/programs/terminals'
import { testSettings } from '#main/programs/terminals/testing'
import { platform } from '#shared/platform'
import type { PaneKind } from '#shared/window/state'
import { createTestHarness } from './testing.ts'

test('a server whose installation was cut off is gone before an agent starts, and after a pane has ended', async () => {
  const home = mkdtempSync(join(tmpdir(), 'half-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  vi.stubEnv('HOME', home)
  vi.stubEnv('npm_config_cache', home)
  vi.spyOn(platform, 'processTable').mockResolvedValue([])
  const half = join(home, '_npx/381cec31605a419a')
  const cutOff = () => mkdirSync(join(half, 'node_modules/demo'), { recursive: true })
  const { harness, terminals } = createTestHarness(testSettings({ shell: '/bin/sh' }))

  cutOff()
  const starts = (agent: PaneKind) => harness.stages.node.run({ options: { agent } } as Launch)
  await starts('shell')
  expect(existsSync(half)).toBe(true)
  await starts('claude')
  expect(existsSync(half)).toBe(false)

  cutOff()
  terminals.requests['pty:spawn']({ paneId: 'p', workspaceId: 'w', cwd: home, agent: 'shell', cols: 80, rows: 24 })
  await vi.waitFor(() => expect(terminals.has('p')).toBe(true), { timeout: 10_000 })
  terminals.requests['pty:kill']({ paneId: 'p' })
  await vi.waitFor(() => expect(existsSync(half)).toBe(false), { timeout: 10_000 })
  await terminals.shutdown()
})
