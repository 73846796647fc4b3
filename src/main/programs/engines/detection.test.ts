import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { platform } from '#shared/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createEngineDetection } from './detection.ts'
import { findLaptopEngine } from './laptop.ts'

const installed: Record<string, string | undefined> = { claude: '2.1.3', codex: undefined, opencode: '2.0.1' }

function detection() {
  let time = 1000
  const locate = vi.fn(async (program: string) => {
    if (program === 'amp') throw new Error('нет прав')
    return program in installed ? `/bin/${program}` : null
  })
  const engines = createEngineDetection({
    settings: () => ({ opencodeCmd: 'opencode --pure' }),
    now: () => time,
    locate,
    version: async (path) => installed[path.slice(5)],
    laptop: async () => undefined,
    missing: async (ids) => ids.filter((id) => !['kimi', 'amp'].includes(id) && !(id in installed)),
  })
  const pass = (ms: number) => {
    time += ms
  }
  return { engines, pass, looks: () => locate.mock.calls.filter(([program]) => program === 'claude').length }
}

test('each program is found, missing or broken for itself', async () => {
  const found = await detection().engines.detect()
  const of = (id: string) => found.find((engine) => engine.id === id)
  expect(found).toHaveLength(11)
  expect(of('claude')).toMatchObject({ found: true, path: '/bin/claude', version: '2.1.3', command: undefined })
  expect(of('codex')).toMatchObject({ found: true, hint: 'Найден, но версию определить не удалось' })
  expect(of('opencode')).toMatchObject({ found: true, command: 'opencode --pure' })
  expect(found.flatMap(({ chatCapable }) => chatCapable ?? [])).toEqual(['claude-stream', 'codex-appserver'])
  expect(of('gemini')).toMatchObject({ found: false, command: 'gemini', install: expect.anything() })
  expect(of('kimi')).toMatchObject({ found: true, chatCapable: null }) // by an alias
  expect(of('amp')).toMatchObject({ found: false, hint: 'нет прав' })
})

test('one look serves everyone for a minute, unless the user asks for another', async () => {
  const { engines, pass, looks } = detection()
  await Promise.all([engines.detect(), engines.detect(true)])
  pass(59_999)
  await engines.detect()
  expect(looks()).toBe(1)
  await engines.detect(true)
  expect(looks()).toBe(2)
  pass(60_000)
  await engines.detect()
  expect(looks()).toBe(3)
})

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'laptop-'))
  for (const name of ['claude.ps1', 'claude.bat', 'a"b.ps1']) writeFileSync(join(folder, name), '')
})
afterEach(() => removeFolder(folder))

test.each([
  ['its launcher', {}, true],
  ['the file of another computer', { computer: 'other' }, false],
  ['one that is switched off', { enabled: false }, false],
  ['another kind of script', { launcher: 'claude.bat' }, false],
  ['a name that ends the quotes', { launcher: 'a"b.ps1' }, false],
  ['a script that is gone', { launcher: 'gone.ps1' }, false],
])('the laptop engine: %s', async (_, change, offered) => {
  const { launcher, ...rest } = { enabled: true, computer: 'DESK', launcher: 'claude.ps1', ...change }
  const path = join(folder, launcher)
  writeFileSync(join(folder, 'claude-laptop.json'), `\uFEFF${JSON.stringify({ ...rest, launcher: path })}`)
  const windows = { ...platform, isWindows: true }
  expect(await findLaptopEngine(folder, windows, 'desk')).toBe(offered ? path : undefined)
})
