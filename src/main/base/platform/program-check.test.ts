import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { platform } from '#shared/platform'
import { checkDeps } from './program-check.ts'
import { extractVersion } from './programs.ts'

const realTimeout = setTimeout

let tools: string

beforeEach(() => {
  // No program runs out of time unless a test says so.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  tools = mkdtempSync(join(tmpdir(), 'tools-'))
  vi.spyOn(platform, 'prepareEnvironment').mockResolvedValue()
  vi.spyOn(platform, 'locate').mockImplementation(async (name) =>
    existsSync(join(tools, name)) ? join(tools, name) : null,
  )
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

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

test('what the check finds can be started by everybody', async () => {
  install('git', 'echo 2.43.0')
  vi.stubEnv('PATH', process.env.PATH)
  vi.spyOn(platform, 'prepareEnvironment').mockImplementation(async () => {
    process.env.PATH = `${tools}:${process.env.PATH}`
  })
  expect((await checkDeps())[3]).toMatchObject({ name: 'git', found: true })
  expect(platform.findExecutable('git', process.env)).toBe(join(tools, 'git'))
})

test('a version counts wherever it is printed', async () => {
  install('claude', 'echo "2.1.3 (Claude Code)"; exit 1')
  install('git', 'echo "git version 2.43.0.windows.1" >&2')
  const records = await checkDeps()
  expect(records[0]).toEqual({ name: 'claude', label: 'Claude Code', found: true, required: true, version: '2.1.3' })
  expect(records[3]?.version).toBe('2.43.0')
})

test('a program that hangs is still found, and ended with what it started', async () => {
  const note = join(tools, 'helper')
  install('node', `trap "" TERM; sleep 60 & echo $! >${note}.new; mv ${note}.new ${note}; wait`)
  const checked = checkDeps()
  while (!existsSync(note)) await new Promise((done) => realTimeout(done, 20))
  vi.advanceTimersByTime(5000)
  const hint = 'Найден, но не удалось определить версию.'
  expect((await checked)[4]).toEqual({ name: 'node', label: 'Node.js', found: true, required: true, hint })
  const helper = Number(readFileSync(note, 'utf8'))
  await vi.waitFor(async () => expect(await platform.processCommandLine(helper)).not.toContain('sleep 60'))
})

test.each([
  ['v20.1.0\n', '20.1.0'],
  ['tool 1.2', '1.2'],
  ['\n  no number here, but a line that goes on for very long\nsecond', 'no number here, but a line that goes on '],
  [' \n', undefined],
])('%j gives %j', (text, version) => expect(extractVersion(text)).toBe(version))
