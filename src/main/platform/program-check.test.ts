import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { platform } from '#shared/platform'
import { checkDeps, extractVersion } from './program-check.ts'

let tools: string

beforeEach(() => {
  tools = mkdtempSync(join(tmpdir(), 'tools-'))
  vi.spyOn(platform, 'locate').mockImplementation(async (name) =>
    existsSync(join(tools, name)) ? join(tools, name) : null,
  )
})
afterEach(() => vi.restoreAllMocks())

const install = (name: string, script: string) =>
  writeFileSync(join(tools, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })

const summary = async () =>
  (await checkDeps()).map(({ name, found, required, version }) => [name, found, required, version])

test('one agent program is enough', async () => {
  expect(await summary()).toEqual([
    ['claude', false, true, undefined],
    ['codex', false, false, undefined],
    ['opencode', false, false, undefined],
    ['git', false, true, undefined],
    ['node', false, true, undefined],
  ])
  install('codex', 'echo "codex-cli 0.42.0-beta.1"')
  expect(await summary()).toEqual([
    ['claude', false, false, undefined],
    ['codex', true, false, '0.42.0-beta.1'],
    ['opencode', false, false, undefined],
    ['git', false, true, undefined],
    ['node', false, false, undefined],
  ])
})

test('a version counts wherever it is printed, and a program that hangs is still found', async () => {
  install('claude', 'echo "2.1.3 (Claude Code)"; exit 1')
  install('git', 'echo "git version 2.43.0.windows.1" >&2')
  install('node', `trap "" TERM; sleep 60 & echo $! >${tools}/helper; wait`)
  const records = await checkDeps()
  expect(records[0]).toEqual({ name: 'claude', label: 'Claude Code', found: true, required: true, version: '2.1.3' })
  expect(records[3]?.version).toBe('2.43.0')
  const hint = 'Найден, но не удалось определить версию.'
  expect(records[4]).toEqual({ name: 'node', label: 'Node.js', found: true, required: true, hint })
  const helper = Number(readFileSync(join(tools, 'helper'), 'utf8'))
  expect(await platform.processCommandLine(helper)).not.toContain('sleep 60')
})

test.each([
  ['v20.1.0\n', '20.1.0'],
  ['tool 1.2', '1.2'],
  ['\n  no number here, but a line that goes on for very long\nsecond', 'no number here, but a line that goes on '],
  [' \n', undefined],
])('%j gives %j', (text, version) => expect(extractVersion(text)).toBe(version))
