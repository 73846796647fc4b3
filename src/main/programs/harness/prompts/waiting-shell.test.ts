import { spawn as startProgram } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, realpathSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type IPty, spawn } from 'node-pty'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { instancePath } from '#main/base/platform'
import { platform, type RunningProcess } from '#shared/platform'
import { setPaneHarness } from '../pane-harness.ts'
import {
  computingInPane,
  firstProcessNote,
  folderInPane,
  holdsPane,
  marksOf,
  panesLeftToShell,
  programInShell,
  runsScript,
  shellTakesInput,
  startedElsewhere,
} from './waiting-shell.ts'

let program: IPty | undefined
/** Another one for each test: what the last one started may take a moment to end. */
let pane = ''
beforeEach(() => {
  pane = `waiting-shell-${randomUUID()}`
})
afterEach(() => program?.kill())

const OWN_FILE = instancePath('control.json')

/** Until a terminal shows the word. `listen` gets the function that hears its output. */
function ready(listen: (hear: (data: string) => void) => void): Promise<void> {
  let shown = ''
  return new Promise((resolve) =>
    listen((data) => {
      shown += data
      if (shown.includes('ready')) resolve()
    }),
  )
}

function run(file: string, args: string[], controlFile = OWN_FILE) {
  // Without a file for its history a shell adds nothing to that of whoever runs the tests.
  const env = { ...process.env, YELTO_PANE_ID: pane, YELTO_CONTROL_FILE: controlFile, PS1: 'ready', HISTFILE: '' }
  const started = spawn(file, args, { env })
  program = started
  return ready((hear) => started.onData(hear))
}

test('a shell at its prompt takes what is typed, one that runs a program does not', async () => {
  await run('/bin/sh', ['-i'])
  const becomes = (...state: [takesInput: boolean, runs: string]) =>
    vi.waitFor(async () => expect([await shellTakesInput(pane), await programInShell(pane)]).toEqual(state), {
      timeout: 10_000,
    })
  await becomes(true, '')
  program?.write('sleep 100 | cat\r')
  await becomes(false, 'sleep')
  program?.write('\x03')
  await becomes(true, '')
})

test('the folder of a pane is that in which its shell is now', async () => {
  await run('/bin/sh', ['-i'])
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'gone-to-')))
  program?.write(`cd '${folder}'\r`)
  await vi.waitFor(async () => expect(await folderInPane(pane)).toBe(folder), { timeout: 10_000 })
})

test('where the system does not list its processes, nobody knows who takes what is typed', async () => {
  await run('/bin/sh', ['-i'])
  const list = vi.spyOn(platform, 'runningProcesses').mockResolvedValue([])
  onTestFinished(() => list.mockRestore())
  expect([await shellTakesInput(pane), await panesLeftToShell([pane])]).toEqual([undefined, []])
  expect(await programInShell(pane)).toBeUndefined()
})

test('who reads what git shows has no git at work', async () => {
  await run('/bin/bash', ['--norc', '-i'])
  program?.write('GIT_PAGER=less LESS= git -p version\r')
  await vi.waitFor(async () => expect(await programInShell(pane)).toBe('less'), { timeout: 10_000 })
})

test('a program that hides its environment, as one of another user does, is seen all the same', async () => {
  await run('/bin/sh', ['-i'])
  program?.write('env -i /bin/sleep 100\r')
  await vi.waitFor(async () => expect(await programInShell(pane)).toBe('sleep'), { timeout: 10_000 })
})

test.runIf(process.platform === 'linux')(
  'the terminals of an editor that was opened from the pane are no part of it',
  async () => {
    // It ran already, and gives the new window the pane's environment.
    const opened = Object.fromEntries(marksOf(pane).map((mark) => mark.split('=')))
    const script = `const shell = require('node-pty').spawn('bash', ['--norc', '-i'], {
    env: { ...process.env, ...${JSON.stringify(opened)}, PS1: 'ready', HISTFILE: '' } })
    shell.onData((text) => process.stdout.write(text))
    process.on('SIGTERM', () => process.exit(shell.kill()))`
    const editor = startProgram(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
    onTestFinished(() => void editor.kill())
    await ready((hear) => editor.stdout.setEncoding('utf8').on('data', hear))
    const isEditor = vi.spyOn(platform, 'hasWindows').mockImplementation(async (pid) => pid === editor.pid)
    onTestFinished(() => isEditor.mockRestore())
    await run('/bin/sh', ['-c', 'echo re"ady"; read line'])
    expect([await shellTakesInput(pane), await panesLeftToShell([pane])]).toEqual([false, []])
  },
)

test.runIf(process.platform === 'linux')('what a shell runs behind its prompt is a job in the background', async () => {
  await run('/bin/bash', ['--norc', '-i'])
  const jobs = async () => (await platform.backgroundJobs?.(marksOf(pane)))?.map(({ name }) => name)
  expect(await jobs()).toEqual([])
  program?.write('sleep 100 & cat\r')
  await vi.waitFor(async () => expect(await programInShell(pane)).toBe('cat'), { timeout: 10_000 })
  expect(await jobs()).toEqual(['sleep'])
})

test('an agent that computes is told from the training that it has started', async () => {
  const everything = vi.spyOn(platform as Required<typeof platform>, 'computingIn').mockImplementation(async () => {
    const rows = (await platform.runningProcesses?.()) ?? []
    return rows.filter(({ name }) => /^(?:cat|sleep)$/.test(name)).map((row) => ({ ...row, computedMs: 60_000 }))
  })
  onTestFinished(() => everything.mockRestore())
  await run('/bin/sh', ['-c', 'echo re"ady"; exec cat'])
  expect(await Promise.all([pane, 'other'].map(computingInPane))).toEqual(['', ''])
  expect(everything).toHaveBeenCalledOnce()
  const marks = Object.fromEntries(marksOf(pane).map((mark) => mark.split('=')))
  const training = startProgram('sleep', ['100'], { detached: true, env: { ...process.env, ...marks } })
  onTestFinished(() => void training.kill())
  await vi.waitFor(async () => expect(await computingInPane(pane)).toBe('sleep'), { timeout: 10_000 })
})

test('the pane’s own agent is no program of the user’s', async () => {
  await run('/bin/bash', ['--norc', '-i'])
  program?.write("bash -c 'exec -a claude sleep 100'\r")
  const found = async () => [await programInShell(pane), await programInShell(pane, 'claude')]
  await vi.waitFor(async () => expect(await found()).toEqual(['sleep', '']), { timeout: 10_000 })
})

test.each(['vim /home/.claude/settings.json', 'python eval.py --model claude-opus'])(
  'the user’s program may name the agent in its arguments: %s',
  async (commandLine) => {
    await run('/bin/bash', ['--norc', '-i'])
    program?.write(`bash -c 'exec -a "${commandLine}" sleep 100'\r`)
    await vi.waitFor(async () => expect(await programInShell(pane, 'claude')).toBe('sleep'), { timeout: 10_000 })
  },
)

test('of the programs of one name each pane knows its own', async () => {
  await run('/bin/bash', ['--norc', '-i'])
  program?.write("bash -c 'exec -a codex sleep 100'\r")
  const other = startProgram('bash', ['-c', 'exec -a codex sleep 100'])
  onTestFinished(() => void other.kill())
  await vi.waitFor(
    async () => {
      const table = (await platform.processTable()) ?? []
      const alike = table.filter(({ cmd }) => cmd === 'codex 100')
      const elsewhere = await startedElsewhere(pane, alike, table)
      const own = alike.filter(({ pid }) => !elsewhere.has(pid))
      expect([own.map(({ ppid }) => ppid), elsewhere.has(other.pid!)]).toEqual([[program?.pid], true])
    },
    { timeout: 10_000 },
  )
})

test('a program that was halted, or has opened a shell, has not ended', async () => {
  await run('/bin/bash', ['--norc', '-i'])
  const becomes = (takes: boolean, isLeft: boolean) =>
    vi.waitFor(
      async () =>
        expect([await shellTakesInput(pane), await panesLeftToShell([pane])]).toEqual([takes, isLeft ? [pane] : []]),
      { timeout: 10_000 },
    )
  await becomes(true, true)
  program?.write('sleep 100\r')
  await becomes(false, false)
  program?.write('\x1a')
  await becomes(true, false)
  program?.write('kill -9 %1\r')
  await becomes(true, true)
  // An editor that is open beside a working agent may open one too.
  program?.write(
    `${process.execPath} -e "require('child_process').spawnSync('bash', ['-c', 'set -m; bash --norc -i'], { stdio: 'inherit' })"\r`,
  )
  await becomes(true, false)
  program?.write('exit\r')
  await becomes(true, true)
})

test('a script that reads its input is a program like others', async () => {
  await run('/bin/sh', ['-i'])
  program?.write(`sh -c 'echo re"ady"; read line; read line'\r`)
  await vi.waitFor(
    async () => expect([await shellTakesInput(pane), await programInShell(pane)]).toEqual([false, 'sh']),
    { timeout: 10_000 },
  )
})

test.each([
  ['-bash', false],
  ['bash --rcfile /home/user/.rc -i', false],
  ['zsh -o vi -l', false],
  ['sh agent.sh first', true],
  ['bash -lc read line', true],
])('%s runs a script: %s', (commandLine, expected) => {
  expect(runsScript(commandLine)).toBe(expected)
})

test('a look at many panes and shells lets keys have their turn', async () => {
  const shell = (pid: number): RunningProcess => ({
    pid,
    ppid: 1,
    group: pid,
    foreground: pid,
    terminal: `pts/${pid}`,
    stopped: false,
    name: 'bash',
  })
  vi.spyOn(platform, 'runningProcesses').mockResolvedValue(Array.from({ length: 30 }, (_, at) => shell(at + 2)))
  vi.spyOn(platform, 'hasEnvironment').mockImplementation(async () => {
    const until = performance.now() + 0.1
    while (performance.now() < until); // as long as a file takes
    return false
  })
  onTestFinished(() => void vi.restoreAllMocks())
  const key = vi.fn()
  setImmediate(key)
  expect(await panesLeftToShell(Array.from({ length: 20 }, (_, at) => `p${at}`))).toEqual([])
  expect(key).toHaveBeenCalled()
})

test('a shell in a terminal that the agent opened for itself does not count', async () => {
  const agent = `
    const shell = require('node-pty').spawn('/bin/sh', ['-i'], { env: process.env })
    shell.onData((data) => process.stdout.write(data))`
  await run(process.execPath, ['-e', agent])
  expect(await shellTakesInput(pane)).toBe(false)
  const shell = (await platform.runningProcesses?.())?.find(({ ppid }) => ppid === program?.pid)
  const pids = [program!.pid, shell!.pid]
  expect(await Promise.all(pids.map((pid) => holdsPane(pid, pane)))).toEqual([true, false])
})

/** On such a system the pane's first process is noted. */
function pretend(system: { isMac: true } | { isWindows: true }, pid: number) {
  const { isMac, isWindows } = platform
  Object.assign(platform, system)
  vi.stubEnv('HOME', mkdtempSync(join(tmpdir(), 'home-')))
  onTestFinished(() => {
    Object.assign(platform, { isMac, isWindows })
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
  })
  mkdirSync(dirname(firstProcessNote(pane)), { recursive: true })
  writeFileSync(firstProcessNote(pane), String(pid))
}

test('a shell of macOS hides its environment, and is known as the first process of its pane', async () => {
  await run('/bin/sh', ['-i'], 'hidden')
  expect(await shellTakesInput(pane)).toBe(false)
  pretend({ isMac: true }, program!.pid)
  await vi.waitFor(async () => expect(await shellTakesInput(pane)).toBe(true), { timeout: 10_000 })
})

test('on Windows the user runs what the shell of the pane has started, be it by another shell', async () => {
  pretend({ isWindows: true }, 5)
  const console = [
    { pid: 6, ppid: 5, cmd: '\\??\\C:\\Windows\\system32\\conhost.exe 0x4' },
    { pid: 7, ppid: 5, cmd: '"C:\\Program Files\\Git\\usr\\bin\\bash.exe" --login' },
  ]
  const editor = { pid: 8, ppid: 7, cmd: '"C:\\Program Files\\Vim\\vim.exe" notes.txt' }
  const table = vi.spyOn(platform, 'processTable').mockResolvedValue([...console, editor])
  expect([await programInShell(pane), await programInShell(pane, 'claude')]).toEqual(['vim', ''])
  table.mockResolvedValue([...console, { ...editor, ppid: 4 }])
  expect(await programInShell(pane)).toBe('')
  table.mockResolvedValue(null)
  expect(await programInShell(pane)).toBeUndefined()
})

test.each([
  ['C:\\Windows\\system32\\cmd.exe /s /k "C:\\npm\\gemini.cmd -y"', true],
  ['powershell.exe -NoLogo -NoExit -EncodedCommand ZwBlAG0AaQBuAGkA', true],
  ['C:\\Windows\\system32\\cmd.exe /d /s /c ""C:\\npm\\gemini.cmd""', false],
  ['"C:\\Program Files\\Git\\bin\\bash.exe"', true],
  ['"C:\\Program Files\\Git\\bin\\bash.exe" C:\\bin\\agent.sh', false],
])('on Windows, once an agent has ended, "%s" takes the input: %s', async (cmd, expected) => {
  pretend({ isWindows: true }, 5)
  setPaneHarness(pane, { agent: 'custom', customCommand: 'gemini -y' })
  const shell = { pid: 5, ppid: 1, cmd }
  const console = { pid: 6, ppid: 5, cmd: '\\??\\C:\\Windows\\system32\\conhost.exe 0x4' }
  const agent = { pid: 7, ppid: 5, cmd: '"C:\\Program Files\\nodejs\\node.exe" gemini.js -y' }
  const table = vi.spyOn(platform, 'processTable').mockResolvedValue([shell, console])
  // It may still read its start files.
  expect(await shellTakesInput(pane)).toBe(false)
  const aMinuteAgo = new Date(Date.now() - 60_000)
  utimesSync(firstProcessNote(pane), aMinuteAgo, aMinuteAgo)
  table.mockResolvedValue([shell, console, agent])
  expect(await shellTakesInput(pane)).toBe(false)
  table.mockResolvedValue([shell, console])
  expect(await shellTakesInput(pane)).toBe(expected)
})

test('the same pane of a copied profile is another one', async () => {
  await run('/bin/sh', ['-i'], '/other/control.json')
  expect(await shellTakesInput(pane)).toBe(false)
})
