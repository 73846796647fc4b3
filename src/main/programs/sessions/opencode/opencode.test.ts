import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { hostname, tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { Worker } from 'node:worker_threads'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { initRepo } from '#main/base/git/testing'
import { agentsFolder } from '../../../../../tests/agents/home.ts'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { findOnPath, opencodeHome, samePath, splitCmd } from './command.ts'
import { listOpencodeSessions } from './listing.ts'
import { findOpencode } from './program.ts'
import { run } from './run.ts'
import { opencodeSessionExists } from './stored-session.ts'
import { cliArgs, parseModels, pickModel } from './subcommands.ts'
import { cliVersion, opencodeCliMajor, opencodeMajorSync, parseOpencodeMajor } from './version.ts'

let dir: string

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'opencode-'))
  vi.stubEnv('YELTO_DATA_DIR', join(dir, 'data'))
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  removeFolder(dir)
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
  vi.stubEnv('HOME', dir)
  expect(findOnPath(`~/${basename(path)}`, {})).toBe(path)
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
  expect(await opencodeCliMajor(cmd)).toBe(1)
  expect(await opencodeCliMajor(join(dir, 'none'))).toBeNull()
  expect(await opencodeCliMajor(join(agentsFolder, 'opencode'))).toBe(2)
})

it('knows after a restart what a program was, also when that does not answer', async () => {
  const path = program('echo 1.19.5')
  await opencodeCliMajor(path)
  vi.resetModules()
  const later = await import('./version.ts')
  program('exit 1')
  expect(await later.opencodeCliMajor(path)).toBeNull()
  expect(later.opencodeMajorSync(path, {})).toBe(1)
})

it('prepares the store once for a program that is new or was updated, however many panes wait', async () => {
  vi.stubEnv('XDG_DATA_HOME', join(dir, 'data'))
  const store = join(dir, 'data/opencode')
  const install = () =>
    program(`[ "$1" = --version ] && exec echo 1.19.5
echo "$@" >> '${dir}/asked'; mkdir -p '${store}'; echo tables > '${store}/opencode.db'`)
  async function startPanes() {
    vi.resetModules() // the application was started again
    const { prepareOpencodeStore } = await import('./first-start.ts')
    await Promise.all([prepareOpencodeStore(path), prepareOpencodeStore(path)])
    return readFileSync(join(dir, 'asked'), 'utf8').trim().split('\n')
  }
  const path = install()
  expect(await startPanes()).toEqual(['session list'])
  expect(await startPanes()).toHaveLength(1)
  install()
  // The program from before the update may still work in a pane.
  writeFileSync(join(store, 'opencode.db'), 'its next turn')
  expect(await startPanes()).toHaveLength(2)
  expect(await startPanes()).toHaveLength(2)
})

it('takes away the lock that a run of 1.x has left, and none that is held', async () => {
  vi.stubEnv('XDG_STATE_HOME', join(dir, 'state'))
  const locks = join(dir, 'state/opencode/locks')
  const lock = (name: string, pid: string | number) =>
    `mkdir -p '${locks}/${name}'; echo '{"hostname":"${hostname()}","pid":'${pid}'}' > '${locks}/${name}/meta.json'`
  const taken = [lock('left.lock', '$$'), lock('held.lock', process.pid), `mkdir '${locks}/nameless.lock'`]
  const path = program(['[ "$1" = --version ] && exec echo 1.19.5', ...taken].join('\n'))
  const opencode = await findOpencode({ cmd: path, cwd: dir, env: {}, home: dir })
  await opencode?.run(['models'], [])
  expect(readdirSync(locks)).toEqual(['held.lock'])
})

it('finds a session in the store, where there is one', async () => {
  const env = { XDG_DATA_HOME: dir }
  expect(opencodeSessionExists('ses_1', env)).toBe(false)
  mkdirSync(join(dir, 'opencode'))
  const store = new Database(join(dir, 'opencode/opencode.db'))
  expect(opencodeSessionExists('ses_1', env)).toBe(false)
  store.exec("CREATE TABLE session (id TEXT, title TEXT); INSERT INTO session VALUES ('ses_1', '')")
  expect(['ses_1', 'ses_2'].map((id) => opencodeSessionExists(id, env))).toEqual([true, false])
  store.close()

  // The program before has not quite ended.
  const locks = `
    const { parentPort, workerData } = require('node:worker_threads')
    const store = require(workerData.sqlite)(workerData.file)
    store.exec('BEGIN EXCLUSIVE')
    parentPort.postMessage('locked')
    setTimeout(() => store.close(), 30)`
  const sqlite = createRequire(import.meta.url).resolve('better-sqlite3')
  const workerData = { sqlite, file: join(dir, 'opencode/opencode.db') }
  await once(new Worker(locks, { eval: true, workerData }), 'message')
  expect(opencodeSessionExists('ses_1', env)).toBe(true)

  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const other = new Database(workerData.file)
  other.exec('BEGIN EXCLUSIVE')
  expect(opencodeSessionExists('ses_1', env)).toBe(true)
  other.close()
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

it('a project with copies is listed by one run, and each folder gets its own sessions', async () => {
  const { root, git } = initRepo(join(dir, 'project'), { 'a.txt': '' })
  const copy = join(dir, 'copy')
  git('worktree', 'add', '-q', copy)
  const sessions = [root, copy].map((directory, at) => ({ id: `ses_${at}`, title: 'Вход', updated: 1, directory }))
  const cmd = program(`[ "$1" = --version ] && exec echo 1.19.5
echo "$@" >> '${dir}/asked'; sleep 1; echo '${JSON.stringify(sessions)}'`)
  const listed = await Promise.all([root, copy].map((cwd) => listOpencodeSessions({ home: dir, cwd, env: {}, cmd })))
  expect(listed.map((refs) => refs.map(({ sessionId }) => sessionId))).toEqual([['ses_0'], ['ses_1']])
  expect(readFileSync(join(dir, 'asked'), 'utf8').trim().split('\n')).toHaveLength(1)
})
