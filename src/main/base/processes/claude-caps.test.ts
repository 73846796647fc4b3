import { mkdirSync, mkdtempSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { claudeIn, optionsUnknownTo } from './claude-caps.ts'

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

test.each([
  ['another program that starts Claude Code', 'npx', '11.19.1'],
  ['an early Claude Code', 'node_modules/@anthropic-ai/claude-code/cli.js', '2.1.37 (Claude Code)'],
  ['an early Claude Code of its own installer', 'claude/versions/2.1.37', '2.1.37 (Claude Code)'],
])('%s is not asked again at each start', async (_, file, version) => {
  const folder = mkdtempSync(join(tmpdir(), 'claude-'))
  vi.stubEnv('HOME', folder)
  const path = join(folder, 'program')
  mkdirSync(dirname(join(folder, file)), { recursive: true })
  symlinkSync(join(folder, file), path)
  writeFileSync(path, `#!/bin/sh\necho asked >> '${folder}/calls'\necho '${version}'\n`, { mode: 0o755 })
  const [first, second] = [await optionsUnknownTo(path), await optionsUnknownTo(path)]
  expect(second).toEqual(first)
  expect(readFileSync(join(folder, 'calls'), 'utf8')).toBe('asked\n')
})

test.each([
  ['claude --permission-mode plan', 'claude'],
  ['"TOOLS/claude" --add-dir /work/other', 'claude'],
  ['proxychains4 -q claude', 'claude'],
  ['HTTPS_PROXY=http://127.0.0.1:10809 claude', 'claude'],
  ['CLAUDE_CONFIG_DIR=TOOLS/.config/claude claude', 'claude'],
  ['env HTTPS_PROXY=http://127.0.0.1:10809 TOOLS/claude', 'claude'],
  ['npx @anthropic-ai/claude-code', 'npx'],
])('Claude Code is asked for its options also behind what leads it to its network: %s', (command, program) => {
  const tools = mkdtempSync(join(tmpdir(), 'tools-'))
  for (const name of ['claude', 'proxychains4', 'env', 'npx']) {
    writeFileSync(join(tools, name), '#!/bin/sh\n', { mode: 0o755 })
  }
  vi.stubEnv('PATH', tools)
  expect(claudeIn(command.replace('TOOLS', tools))).toBe(join(tools, program))
})
