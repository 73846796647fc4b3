import { mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { limitWays } from '#main/base/processes'
import { createClaudeRunner, resolveClaudeBinary } from './claude-program.ts'

afterEach(() => {
  vi.unstubAllEnvs()
  limitWays(() => undefined)
})

test.each([
  ['own-claude ', 'own-claude'],
  ['own-claude --verbose', 'claude'],
  ['gone', 'claude'],
])('the library works with the program of the command "%s": %s', async (command, program) => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'claude-')))
  for (const name of ['claude', 'own-claude']) writeFileSync(join(folder, name), '', { mode: 0o755 })
  vi.stubEnv('PATH', folder)
  expect(await resolveClaudeBinary(command)).toBe(join(folder, program))
})

test('each operation takes the way that is chosen by then, and none a closed one', async () => {
  const program = join(mkdtempSync(join(tmpdir(), 'claude-')), 'claude')
  writeFileSync(program, '#!/bin/sh\necho $HTTPS_PROXY\n[ "$1" != busy ] || sleep 60\n', { mode: 0o755 })
  const [first, second, other] = [1, 2, 3].map((port) => `http://127.0.0.1:${port}`)
  let way = first
  const run = createClaudeRunner(async () => ({ HTTPS_PROXY: way ?? '' }))
  const ended = vi.fn()
  const started = new Promise<string>((resolve) => void run(program, ['busy'], { onLine: resolve }).then(ended))
  expect(await started).toBe(first)
  way = second
  expect((await run(program, [])).stdout.trim()).toBe(second)
  expect(ended).not.toHaveBeenCalled()
  limitWays(() => [other ?? ''])
  await vi.waitFor(() => expect(ended).toHaveBeenCalled(), { timeout: 30_000 })
  await expect(run(program, [])).rejects.toThrow('Защита сети')
})
