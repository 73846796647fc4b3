import { randomUUID } from 'node:crypto'
import { type IPty, spawn } from 'node-pty'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { instancePath } from '#main/base/platform'
import { panesLeftToShell, programInShell, runsScript, shellTakesInput } from './waiting-shell.ts'

let program: IPty | undefined
/** Another one for each test: what the last one started may take a moment to end. */
let pane = ''
beforeEach(() => {
  pane = `waiting-shell-${randomUUID()}`
})
afterEach(() => program?.kill())

const OWN_FILE = instancePath('control.json')

function run(file: string, args: string[], controlFile = OWN_FILE) {
  const env = { ...process.env, YELTO_PANE_ID: pane, YELTO_CONTROL_FILE: controlFile, PS1: 'ready' }
  program = spawn(file, args, { env })
  let shown = ''
  return new Promise<void>((resolve) => {
    program?.onData((data) => {
      shown += data
      if (shown.includes('ready')) resolve()
    })
  })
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

test('a program that hides its environment, as one of another user does, is seen all the same', async () => {
  await run('/bin/sh', ['-i'])
  program?.write('env -i /bin/sleep 100\r')
  await vi.waitFor(async () => expect(await programInShell(pane)).toBe('sleep'), { timeout: 10_000 })
})

test('the pane’s own agent is no program of the user’s', async () => {
  await run('/bin/bash', ['--norc', '-i'])
  program?.write("bash -c 'exec -a claude sleep 100'\r")
  const found = async () => [await programInShell(pane), await programInShell(pane, 'claude')]
  await vi.waitFor(async () => expect(await found()).toEqual(['sleep', '']), { timeout: 10_000 })
})

test('an editor with one of the agent’s files is the user’s', async () => {
  await run('/bin/bash', ['--norc', '-i'])
  program?.write('bash -c \'exec -a "vim /home/.claude/settings.json" sleep 100\'\r')
  await vi.waitFor(async () => expect(await programInShell(pane, 'claude')).toBe('sleep'), { timeout: 10_000 })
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

test('a shell in a terminal that the agent opened for itself does not count', async () => {
  const agent = `
    const shell = require('node-pty').spawn('/bin/sh', ['-i'], { env: process.env })
    shell.onData((data) => process.stdout.write(data))`
  await run(process.execPath, ['-e', agent])
  expect(await shellTakesInput(pane)).toBe(false)
})

test('the same pane of a copied profile is another one', async () => {
  await run('/bin/sh', ['-i'], '/other/control.json')
  expect(await shellTakesInput(pane)).toBe(false)
})
