import { spawn } from 'node:child_process'
import {
  chmodSync,
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { platform } from '#shared/platform'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { openDatabase } from '../sqlite.ts'
import { flattenCall, flattenResult, parseMeta, readFlatCall, readFlatResult, sourceOf } from './format.ts'
import {
  modelProviderOf,
  repairCodexProviderIndex,
  repairCodexSessionProvider,
  targetModelProvider,
} from './provider-repair.ts'
import {
  codexCliVersion,
  codexHome,
  findCodexRollout,
  locateCodexRollout,
  rememberCodexRollout,
  rolloutPath,
} from './rollouts.ts'
import { uuidV7 } from './session-id.ts'
import { codexLeaves } from './writer-locks.ts'

const ID = '019a0000-0000-7000-8000-000000000001'

let home: string

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'codex-'))
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: Date.parse('2026-03-05T09:07:02Z') })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  removeFolder(home)
})

function write(path: string, text: string) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  return path
}
const meta = (payload: object) => JSON.stringify({ timestamp: 't', type: 'session_meta', payload })
const rollout = (text = `${meta({ id: ID, cli_version: '0.162.1' })}\n`) => write(rolloutPath(home, ID), text)
const later = (ms: number) => vi.advanceTimersByTime(ms)

it('makes ids that sort by time, however many', () => {
  const ids = Array.from({ length: 5000 }, uuidV7)
  expect(ids.toSorted()).toEqual(ids)
  expect(new Set(ids).size).toBe(5000)
  const ms = Date.now().toString(16).padStart(12, '0')
  expect(ids.filter((id) => id.replace('-', '').startsWith(ms))).toHaveLength(4096)
  expect(ids.every((id) => /^.{14}7.{4}[89ab]/.test(id))).toBe(true)
})

it('files a new session by its local time', () => {
  vi.stubEnv('TZ', 'Europe/Moscow')
  expect(rolloutPath('/h', 'x')).toBe('/h/sessions/2026/03/05/rollout-2026-03-05T12-07-02-x.jsonl')
  vi.stubEnv('CODEX_HOME', ' /c ')
  expect(codexHome()).toBe('/c')
  expect(codexHome({ CODEX_HOME: '/own' })).toBe('/own')
})

it('finds a session by its id, moved or new', async () => {
  expect(findCodexRollout(ID, home)).toBeUndefined()
  const path = rollout()
  expect(findCodexRollout(ID, home)).toBeUndefined() // a miss is remembered
  vi.setSystemTime('2026-03-05T06:07:02Z') // not for as long as the clock is set back
  later(5001)
  expect(findCodexRollout(` ${ID.toUpperCase()} `, home)).toBe(path)
  expect(await locateCodexRollout(ID, home)).toBe(path)

  const moved = join(home, 'sessions', basename(path))
  renameSync(path, moved)
  expect(findCodexRollout(ID, home)).toBe(moved)

  const own = uuidV7()
  expect(findCodexRollout(own, home)).toBeUndefined()
  const written = write(rolloutPath(home, own), '')
  rememberCodexRollout(own, home, written)
  expect(findCodexRollout(own, home)).toBe(written)
  expect(await locateCodexRollout(own, home)).toBe(written)
  expect(await locateCodexRollout('../x', home)).toBeUndefined()
})

it('looks neither too deep nor through links, and takes the version from the newest session', async () => {
  expect(await codexCliVersion(join(home, 'none'))).toBe('0.147.0')
  write(join(home, 'sessions/1/2/3/4/5/6', `rollout-${ID}.jsonl`), '')
  expect(findCodexRollout(ID, home)).toBeUndefined()
  rollout()
  expect(await codexCliVersion(home)).toBe('0.162.1')
})

it('starts alone before several panes do, once for each version, and keeps none back when it fails', async () => {
  vi.stubEnv('YELTO_DATA_DIR', join(home, 'data'))
  const path = join(home, 'codex')
  const install = (end: string) => {
    writeFileSync(path, `#!/bin/sh\necho "$@" >> '${home}/asked'; sleep 0.1; ${end}\n`)
    chmodSync(path, 0o755)
  }
  async function startPanes() {
    vi.resetModules() // the application was started again
    const { codexMayStart } = await import('./first-start.ts')
    const env = { ...process.env, CODEX_HOME: home }
    await Promise.all([codexMayStart({ path, env }), codexMayStart({ path, env }), codexMayStart({ env })])
    return [existsSync(join(home, 'state_5.sqlite')), readFileSync(join(home, 'asked'), 'utf8').trim().split('\n')]
  }
  install('exit 1')
  expect(await startPanes()).toEqual([false, ['app-server']])
  install(`echo sessions > '${home}/state_5.sqlite'`)
  expect(await startPanes()).toEqual([true, ['app-server', 'app-server']])
  expect(await startPanes()).toEqual([true, ['app-server', 'app-server']])
})

it.skipIf(platform.isWindows)('keeps the environment that Codex writes down from other users', async () => {
  const { codexMayStart } = await import('./first-start.ts')
  const folder = join(home, 'shell_snapshots')
  const mode = () => statSync(folder).mode & 0o777
  const start = () => codexMayStart({ env: { CODEX_HOME: home } })
  await start()
  expect(mode()).toBe(0o700)
  chmodSync(folder, 0o755) // as Codex itself makes it
  await start()
  expect(mode()).toBe(0o700)
})

it('reads tool calls that travelled as texts', () => {
  const call = { name: 'shell', input: { command: 'ls' } }
  expect(readFlatCall(flattenCall(call))).toEqual(call)
  expect(readFlatResult(flattenResult('a\nb'))).toBe('a\nb')
  const wrap = (head: string, body: string) =>
    `[external_agent_tool_call:${head}]\r\n${body}[/external_agent_tool_call]`
  expect(readFlatCall(wrap('', 'input: {}'))).toEqual({ name: 'tool', input: {} })
  expect(readFlatCall(wrap(' sh', 'input: ls -l'))).toEqual({ name: 'sh', inputText: 'ls -l' })
  expect(readFlatCall(wrap(' edit', 'file: /a b'))).toEqual({ name: 'edit', input: { file_path: '/a b' } })
  expect(readFlatCall(wrap(' sh', 'description: list\ncommand: ls\npwd'))?.input).toEqual({
    description: 'list',
    command: 'ls\npwd',
  })
  expect(readFlatResult('[external_agent_tool_result]\r\nok\r\n[/external_agent_tool_result]')).toBe('ok')
  expect(readFlatCall('привет')).toBeUndefined()
  expect(sourceOf(parseMeta(`\n${meta({ source: { subagent: 1 } })}`) ?? {})).toBe('subagent')
})

const backups = (suffix = '') =>
  readdirSync(home, { recursive: true }).filter(
    (name) => String(name).includes('.provider-') && String(name).endsWith(suffix),
  )

it.each([
  ['\n', '{"b":2}\nrest'],
  ['\r\n', ' bytes \r\n'],
  ['', ''],
])('writes a missing provider into the first line before %j and leaves the rest', (ending, rest) => {
  const text = `\uFEFF${meta({ id: ID, model_provider: ' ', cwd: '/p' })}${ending}${rest}`
  const path = rollout(text)
  chmodSync(path, 0o640)
  expect(repairCodexSessionProvider(path, home)).toBe(true)
  expect(readFileSync(path, 'utf8')).toBe(`${meta({ id: ID, model_provider: 'openai', cwd: '/p' })}${ending}${rest}`)
  expect(statSync(path).mode & 0o777).toBe(0o640)
  const [backup, ...others] = backups()
  expect(others).toEqual([])
  expect(readFileSync(join(home, String(backup)), 'utf8')).toBe(text)
  expect(repairCodexSessionProvider(path, home)).toBe(false)
})

it('takes the provider of the configuration, and never replaces one that is named', () => {
  writeFileSync(join(home, 'config.toml'), 'model_provider = " local "\n')
  expect(targetModelProvider(home)).toBe('local')
  expect(targetModelProvider(home, 'mine')).toBe('mine')
  const text = `${meta({ id: ID, model_provider: 'openai' })}\n`
  const path = rollout(text)
  expect(repairCodexSessionProvider(path, home, 'mine')).toBe(false)
  expect(readFileSync(path, 'utf8')).toBe(text)
  writeFileSync(join(home, 'config.toml'), 'model_provider = ')
  expect(() => targetModelProvider(home)).toThrow()
})

it.each([
  ['codex', 'local'],
  ['codex -c \'model_provider="mine"\'', 'mine'],
  ['codex --config=model_provider=mine -p work', 'mine'],
  ['nice -n 5 codex --profile work', 'gateway'],
  ['codex -p=work --search', 'gateway'],
  ['codex -p plain', 'local'],
  ['docker run -p 80:80 codex', 'local'],
])('takes the provider with which "%s" runs', (command, provider) => {
  writeFileSync(join(home, 'config.toml'), 'model_provider = "local"\n')
  writeFileSync(join(home, 'work.config.toml'), 'model_provider = "gateway"\n')
  writeFileSync(join(home, 'plain.config.toml'), 'model = "small"\n')
  expect(modelProviderOf(command, home)).toBe(provider)
})

it.each([
  ['x'.repeat(1_100_000), 'exceeds 1 MiB'],
  ['{"type":"event_msg"}\n', 'metadata missing'],
])('refuses a file that begins otherwise', (text, message) => {
  const path = rollout(text)
  expect(() => repairCodexSessionProvider(path, home)).toThrow(message)
  expect(backups()).toEqual([])
})

it.each([
  ['once', [30]],
  ['several times', [30, 45, 0, 12]],
])(
  'takes away a first line that a full disk has cut off %s, where Codex has written it again behind that',
  (_, cuts) => {
    const whole = `${meta({ id: ID, model_provider: 'openai' })}\n{"type":"event_msg"}\n`
    const path = rollout([...cuts.map((end) => whole.slice(0, end)), whole].join('\n'))
    expect(repairCodexSessionProvider(path, home)).toBe(false)
    expect(readFileSync(path, 'utf8')).toBe(whole)
    expect(backups()).toHaveLength(1)

    const torn = rollout(`${whole.slice(0, 30)}\n{"type":"event_msg"}\n`)
    expect(() => repairCodexSessionProvider(torn, home)).toThrow(SyntaxError)
    expect(backups()).toHaveLength(1)
  },
)

it('leaves a session alone that another process writes', async () => {
  const text = `${meta({ id: ID })}\n`
  const path = rollout(text)
  const file = openSync(path, 'a')
  const writer = spawn('sleep', ['30'], { stdio: ['ignore', file, 'ignore'] })
  closeSync(file)
  try {
    await vi.waitFor(() => expect(() => repairCodexSessionProvider(path, home)).toThrow(/busy/))
    expect(backups()).toEqual([])
  } finally {
    writer.kill()
  }
  await new Promise((resolve) => writer.once('exit', resolve))
  expect(repairCodexSessionProvider(path, home)).toBe(true)
})

it('goes on with a session once the Codex that has just left it lets go, and minds no lock that a killed one has left', async () => {
  const lock = openSync(write(join(home, 'thread-writer-locks', `${ID}.lock`), ''), 'r')
  const holder = spawn('sleep', ['30'], { stdio: ['ignore', lock, 'ignore'] })
  closeSync(lock)
  const tell = vi.fn(() => void holder.kill())
  for (const _start of ['held', 'left']) await codexLeaves(ID, { CODEX_HOME: home }, tell)
  expect(tell).toHaveBeenCalledOnce()
})

it('does not wait for a session of which a Mac cannot tell whether it is open', async () => {
  const { isMac } = platform
  Object.assign(platform, { isMac: true })
  onTestFinished(() => void Object.assign(platform, { isMac }))
  write(join(home, 'thread-writer-locks', `${ID}.lock`), '')
  chmodSync(write(join(home, 'bin', 'lsof'), '#!/bin/sh\nexec sleep 30\n'), 0o755)
  vi.stubEnv('PATH', `${join(home, 'bin')}:${process.env.PATH}`)
  const tell = vi.fn()
  await codexLeaves(ID, { CODEX_HOME: home }, tell)
  expect(tell).not.toHaveBeenCalled()
})

it('fills the provider into the databases of Codex, for the session only', () => {
  const file = join(home, 'state_5.sqlite')
  writeFileSync(file, '')
  const db = openDatabase(file)
  db.exec(
    "CREATE TABLE threads (id TEXT, model_provider TEXT); INSERT INTO threads VALUES ('a', NULL), ('a', ' '), ('b', ''), ('a', 'x')",
  )
  writeFileSync(join(home, 'state_6.sqlite'), '')
  const other = openDatabase(join(home, 'state_6.sqlite'))
  other.exec('CREATE TABLE threads (id TEXT)')
  other.close()

  expect(repairCodexProviderIndex(home, 'a', 'mine')).toBe(2)
  expect(db.prepare('SELECT model_provider FROM threads').pluck().all()).toEqual(['mine', 'mine', '', 'x'])
  const [backup] = backups('.json')
  expect(JSON.parse(readFileSync(join(home, String(backup)), 'utf8'))).toEqual([
    { id: 'a', model_provider: null },
    { id: 'a', model_provider: ' ' },
  ])
  expect(statSync(join(home, String(backup))).mode & 0o777).toBe(0o600)
  expect(repairCodexProviderIndex(home, 'a', 'mine')).toBe(0)

  // Codex is in the middle of a change
  db.exec('BEGIN IMMEDIATE')
  expect(() => repairCodexProviderIndex(home, 'b', 'mine')).toThrow(/locked|busy/)
  db.exec('COMMIT')
  db.close()
  expect(backups('.json')).toHaveLength(1)
})
