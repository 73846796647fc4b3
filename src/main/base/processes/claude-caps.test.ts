import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { optionsUnknownTo } from './claude-caps.ts'

test.each([
  ['2.0.32 (Claude Code)', ['--append-system-prompt-file', '--effort']],
  ['2.1.37 (Claude Code)', ['--effort']],
  ['2.1.38 (Claude Code)', []],
  ['1.4.0', []], // another program that starts Claude Code
  ['', []],
])('a program that says "%s" would end at these options: %j', async (version, unknown) => {
  const folder = mkdtempSync(join(tmpdir(), 'claude-'))
  vi.stubEnv('HOME', folder)
  writeFileSync(join(folder, 'claude'), `#!/bin/sh\necho '${version}'\n`, { mode: 0o755 })
  expect(await optionsUnknownTo(join(folder, 'claude'))).toEqual(unknown)
})

test('an update behind a program that stays the same is noticed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'claude-'))
  vi.stubEnv('HOME', folder)
  const path = join(folder, 'claude')
  writeFileSync(path, `#!/bin/sh\ncat '${folder}/version'\n`, { mode: 0o755 })
  const isTold = async (version: string) => {
    writeFileSync(join(folder, 'version'), `${version} (Claude Code)`)
    return (await optionsUnknownTo(path)).length > 0
  }
  expect([await isTold('2.1.37'), await isTold('2.1.358')]).toEqual([true, false])
})

test('another program that starts Claude Code is not asked again at each start', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'claude-'))
  vi.stubEnv('HOME', folder)
  const path = join(folder, 'npx')
  writeFileSync(path, `#!/bin/sh\necho asked >> '${folder}/calls'\necho 11.19.1\n`, { mode: 0o755 })
  for (const _ of [1, 2]) await optionsUnknownTo(path)
  expect(readFileSync(join(folder, 'calls'), 'utf8')).toBe('asked\n')
})
