import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { isEarlyClaude } from './claude-caps.ts'

test.each([
  ['an early one', '--append-system-prompt <prompt>', true],
  ['a later one', '--append-system-prompt <prompt> --effort <level>', false],
  ['a program that only starts it', '--account <name>', false],
  ['one that says nothing', '', false],
])('%s, by its help', async (_name, help, isEarly) => {
  const folder = mkdtempSync(join(tmpdir(), 'claude-'))
  vi.stubEnv('HOME', folder)
  writeFileSync(join(folder, 'claude'), `#!/bin/sh\necho '${help}'\n`, { mode: 0o755 })
  expect(await isEarlyClaude(join(folder, 'claude'))).toBe(isEarly)
})
