import { execFileSync } from 'node:child_process'
import { chmodSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { agentsFolder } from '../../../../../tests/agents/home.ts'
import { findOnPath, opencodeHome, samePath, splitCmd } from './command.ts'
import { run } from './run.ts'
import { cliArgs, parseModels, pickModel } from './subcommands.ts'
import { cliVersion, opencodeCliMajor, opencodeMajorSync, parseOpencodeMajor } from './version.ts'

let dir: string

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'opencode-'))
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(dir, { recursive: true })
})

const place = (timeout = 10_000) => ({ cwd: dir, env: process.env, timeout })

function program(script: string, name = 'opencode') {
  const path = join(dir, name)
  writeFileSync(path, `#!/bin/sh\n${script}\n`)
  chmodSync(path, 0o755)
  return path
}

it.each([
  ['"/a b/oc" --log \'x y\' "" it\'s', ['/a b/oc', '--log', 'x y', "it's"]],
  ['  ', []],
])('the words of %j', (cmd, words) => {
  expect(splitCmd(cmd)).toEqual(words)
})

it('finds the program', () => {
  const path = program('')
  const env = { Path: `/none: ${dir} :` }
  expect(findOnPath('', env)).toBe(path)
  expect(findOnPath('other', env)).toBe('')
  expect(findOnPath(`"${path}" --x`, {})).toBe(path)
  expect(findOnPath('/none/opencode', env)).toBe('')
  expect(opencodeHome({ XDG_DATA_HOME: ' /d ' })).toBe('/d/opencode')
  expect(samePath('/a//b/', '/a/b')).toBe(true)
  expect(samePath('', '')).toBe(false)
})

it('tells every end of a run by its result', async () => {
  expect(await run(program('echo да; echo но >&2; exit 3'), [], place())).toEqual({
    code: 3,
    stdout: 'да\n',
    stderr: 'но\n',
  })
  expect(await run(join(dir, 'none'), [], place())).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('ENOENT'),
  })
  expect(await run(program('kill -9 $$'), [], place())).toMatchObject({ code: 1 })
})

it('ends the whole tree of a program that does not answer', async () => {
  // The pipe opens when the program's child has started, and ends when that has died.
  const pipe = join(dir, 'pipe')
  execFileSync('mkfifo', [pipe])
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const running = run(program(`sleep 60 > '${pipe}' & wait`), [], place(300))
  const child = await open(pipe)
  vi.advanceTimersByTime(300)
  vi.useRealTimers()
  expect(await running).toMatchObject({ code: 1, stdout: '', stderr: expect.stringContaining('300 ms') })
  expect(await child.readFile('utf8')).toBe('')
  await child.close()
})

it('asks for the version once for every program file', async () => {
  const script = (version: string) => `echo "$@" >> '${dir}/asked'; echo opencode v${version}; echo more`
  const path = program(script('2.0.29'))
  const cmd = `${path} --log x`
  expect(opencodeMajorSync(cmd, {})).toBeUndefined()
  expect(await Promise.all([opencodeCliMajor(cmd), opencodeCliMajor(cmd)])).toEqual([2, 2])
  expect(opencodeMajorSync(cmd, {})).toBe(2)
  expect(readFileSync(join(dir, 'asked'), 'utf8')).toBe('--log x --version\n')
  expect(await cliVersion(path, ['--log', 'x'], process.env)).toMatchObject({ text: 'opencode v2.0.29', major: 2 })

  program(script('1.18.18'))
  utimesSync(path, 1, 1)
  expect(await opencodeCliMajor(cmd)).toBe(1)
  expect(await opencodeCliMajor(join(dir, 'none'))).toBeNull()
  expect(await opencodeCliMajor(join(agentsFolder, 'opencode'))).toBe(2)
})

it.each([
  ['1.18.18', 1],
  ['2.0', null],
  ['build12.1.1.1', null],
])('%j is version %s', (text, major) => {
  expect(parseOpencodeMajor(text)).toBe(major)
})

it('speaks the subcommands of each version and picks a model', () => {
  expect(cliArgs({ cmd: 'oc --log x' }, 1, ['models'], ['models', '--standalone'])).toEqual(['--log', 'x', 'models'])
  expect(cliArgs({ cmd: '' }, 2, ['models'], ['models', '--standalone'])).toEqual(['models', '--standalone'])
  const models = parseModels('a/b/c\r\nx/gpt\ny/gpt\nLoading models/…\nplain\n')
  expect(models).toEqual([
    { providerID: 'a', modelID: 'b/c' },
    { providerID: 'x', modelID: 'gpt' },
    { providerID: 'y', modelID: 'gpt' },
  ])
  expect(pickModel(models, { model: ' gpt ', modelProvider: 'y' })).toBe(models[2])
  expect(pickModel(models, { model: 'gpt', modelProvider: 'z' })).toBeUndefined()
  expect(pickModel(models, { modelProvider: 'y' })).toBeUndefined()
  expect(pickModel(models, {})).toBeUndefined()
})
