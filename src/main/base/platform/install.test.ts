import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { platform } from '#shared/platform'
import { installSentence } from '#shared/programs/engines'
import { installStep, missingPrograms } from './install.ts'

let tools: string

beforeEach(() => {
  tools = mkdtempSync(join(tmpdir(), 'install-'))
  vi.spyOn(platform, 'locate').mockImplementation(async (name) => (has.includes(name) ? join(tools, name) : null))
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(tools, { recursive: true })
})

let has: string[]

/** An npm that installs into this folder. */
function npmInto(prefix: string) {
  writeFileSync(join(tools, 'npm'), `#!/bin/sh\necho "${prefix}"\n`)
  chmodSync(join(tools, 'npm'), 0o755)
}

const isRoot = process.getuid?.() === 0
const sudo = isRoot ? '' : 'sudo '
const apt = `${sudo}apt update; ${sudo}apt install -y`

test.each([
  ['codex', ['npm'], { command: 'npm i -g @openai/codex' }],
  ['opencode', ['npm'], { command: 'npm i -g opencode-ai@1' }],
  ['claude', ['curl', 'apt-get'], { command: 'curl -fsSL https://claude.ai/install.sh | bash' }],
  ['codex', ['apt-get'], { command: `${apt} nodejs npm`, first: 'Node.js' }],
  ['codex', [], { site: 'https://nodejs.org', first: 'Node.js' }],
  ['kimi', [], { site: 'https://www.kimi.com/code' }],
  ['git', ['apt-get'], { command: `${apt} git` }],
  ['git', ['brew', 'xcode-select'], { command: 'xcode-select --install' }],
  ['git', [], { site: 'https://git-scm.com/downloads' }],
  ['constructor', ['npm'], {}],
])('the next step to %s with %j', async (program, tools, step) => {
  has = tools
  npmInto(join(tmpdir(), 'npm'))
  expect(await installStep(program)).toEqual(step)
})

// The superuser may write everywhere.
test.skipIf(isRoot)('where Node.js belongs to the system, npm installs for the user alone', async () => {
  has = ['npm']
  mkdirSync(join(tools, 'usr/lib/node_modules'), { recursive: true })
  mkdirSync(join(tools, 'usr/bin'))
  npmInto(join(tools, 'usr'))
  expect((await installStep('codex')).command).toBe('npm i -g @openai/codex')
  chmodSync(join(tools, 'usr/lib/node_modules'), 0o555)
  expect((await installStep('codex')).command).toBe('npm i -g --prefix ~/.local @openai/codex')
})

test('npm is not started to ask where it installs when Node.js is the user’s own', async () => {
  has = ['npm', 'node']
  const asked = join(tools, 'asked')
  npmInto(`$(touch '${asked}')`)
  expect((await installStep('codex')).command).toBe('npm i -g @openai/codex')
  expect(existsSync(asked)).toBe(false)
})

test('no program is missing that the user knows by an alias or has set a command for', async () => {
  has = ['gemini']
  const shellCommands = vi.spyOn(platform, 'shellCommands').mockResolvedValue(['claude'])
  const ids = ['claude', 'codex', 'opencode', 'gemini'] as const
  expect(await missingPrograms(ids, { codexCmd: '/opt/codex --fast', opencodeCmd: 'opencode --pure' })).toEqual([
    'opencode',
  ])
  expect(shellCommands).toHaveBeenCalledWith(['claude', 'opencode'], { shell: undefined })
})

test('a step in words', () => {
  expect(installSentence({ command: 'npm i -g a' })).toBe('Установите его командой npm i -g a')
  expect(installSentence({ site: 'https://nodejs.org', first: 'Node.js' })).toBe(
    'Сначала установите Node.js со страницы https://nodejs.org',
  )
  expect(installSentence({})).toBe('')
})
