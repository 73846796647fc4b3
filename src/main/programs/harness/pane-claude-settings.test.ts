import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testSettings } from '#main/programs/terminals/testing'
import { platform } from '#shared/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { typeable } from './long-command.ts'
import { writePaneClaudeSettings, writePaneServers } from './pane-claude-settings.ts'
import { createTestHarness } from './testing.ts'

test.each<Record<string, string>>([{}, { A: '1' }])('a pane id that is a path reaches no file, with %j', (env) => {
  const home = mkdtempSync(join(tmpdir(), 'pane-settings-'))
  onTestFinished(() => removeFolder(home))
  vi.stubEnv('YELTO_DATA_DIR', join(home, 'data'))
  vi.stubEnv('YELTO_PROFILE', 'default')
  writeFileSync(join(home, 'canary.json'), 'alive')
  expect(writePaneClaudeSettings('../../canary', { skillOverrides: {}, env })).toBeUndefined()
  expect(readFileSync(join(home, 'canary.json'), 'utf8')).toBe('alive')
})

test('without the chosen way out no program starts, and without its skills it does', () => {
  const home = mkdtempSync(join(tmpdir(), 'pane-settings-'))
  onTestFinished(() => removeFolder(home))
  vi.stubEnv('YELTO_DATA_DIR', home)
  vi.stubEnv('YELTO_PROFILE', 'default')
  writeFileSync(join(home, 'pane-skills'), 'no folder')
  const write = (env: Record<string, string>) => writePaneClaudeSettings('p1', { skillOverrides: { a: 'off' }, env })
  expect(write({})).toBeUndefined()
  expect(() => write({ HTTPS_PROXY: 'http://127.0.0.1:1' })).toThrow('не записаны выбранные для агента сеть и аккаунт')
})

test('a conversation that goes on is told once what has changed', () => {
  const home = mkdtempSync(join(tmpdir(), 'pane-settings-'))
  onTestFinished(() => removeFolder(home))
  vi.stubEnv('YELTO_DATA_DIR', home)
  vi.stubEnv('YELTO_PROFILE', 'default')
  const note = join(home, "it's new.txt")
  writeFileSync(note, 'Работай здесь.')
  const settings = writePaneClaudeSettings('p1', { skillOverrides: {}, env: {}, resumeNoteFile: note }) ?? ''
  const { command } = JSON.parse(readFileSync(settings, 'utf8')).hooks.UserPromptSubmit[0].hooks[0]
  const hear = () => execFileSync('sh', ['-c', command], { encoding: 'utf8', stdio: 'pipe' })
  expect([hear(), hear()]).toEqual(['Работай здесь.', ''])
})

test('a command is typed only where the terminal keeps all of it before the shell is ready', () => {
  const home = mkdtempSync(join(tmpdir(), 'pane-settings-'))
  onTestFinished(() => removeFolder(home))
  vi.stubEnv('YELTO_DATA_DIR', home)
  vi.stubEnv('YELTO_PROFILE', 'default')
  const { isMac } = platform
  onTestFinished(() => void Object.assign(platform, { isMac }))
  const isTyped = (length: number, shell = '/bin/zsh') => typeable('x'.repeat(length), 'p1', shell).length === length
  const typed = [false, true].map((isMac) => {
    Object.assign(platform, { isMac })
    return [1000, 1025, 4096].map((length) => isTyped(length))
  })
  expect(typed).toEqual([
    [true, true, false],
    [true, false, false],
  ])
  // It could not run the file.
  expect(isTyped(5000, '/usr/bin/xonsh')).toBe(true)
  Object.assign(platform, { isMac: false })
  for (const name of ['nu', 'csh', 'tcsh']) {
    const [, file = ''] =
      /^source "(.+)"$/.exec(typeable(`${name} ${'x'.repeat(2000)}`, 'p1', `/usr/bin/${name}`)) ?? []
    expect(readFileSync(file, 'utf8')).toBe(`${name} ${'x'.repeat(2000)}\n`)
  }
})

test('what a removed pane was started with is gone with it', () => {
  const home = mkdtempSync(join(tmpdir(), 'pane-settings-'))
  onTestFinished(() => removeFolder(home))
  vi.stubEnv('YELTO_DATA_DIR', home)
  vi.stubEnv('YELTO_PROFILE', 'default')
  const { terminals } = createTestHarness(testSettings())
  const env = { ANTHROPIC_BASE_URL: 'http://127.0.0.1:1' }
  const settings = writePaneClaudeSettings('p1', { skillOverrides: {}, env }) ?? ''
  const command = typeable('x'.repeat(5000), 'p1', '/bin/sh')
  const servers = writePaneServers('p1', { a: { url: 'http://127.0.0.1:1/token' } }) ?? ''
  const files = [settings, servers, command.slice(3, -1)]
  expect(files.map(existsSync)).toEqual([true, true, true])
  terminals.requests['scrollback:delete']('p1')
  expect(files.map(existsSync)).toEqual([false, false, false])
})
