import { type IPty, spawn } from 'node-pty'
import { afterEach, expect, test, vi } from 'vitest'
import { instancePath } from '#main/platform'
import { shellTakesInput } from './waiting-shell.ts'

const PANE = `waiting-shell-${process.pid}`

let program: IPty | undefined
afterEach(() => program?.kill())

const OWN_FILE = instancePath('control.json')

function run(file: string, args: string[], controlFile = OWN_FILE) {
  const env = { ...process.env, YELTO_PANE_ID: PANE, YELTO_CONTROL_FILE: controlFile, PS1: 'ready' }
  program = spawn(file, args, { env })
  return new Promise<void>((resolve) => program?.onData((data) => data.includes('ready') && resolve()))
}

test('a shell at its prompt takes what is typed, one that runs a program does not', async () => {
  await run('/bin/sh', ['-i'])
  const takes = (input: boolean) =>
    vi.waitFor(async () => expect(await shellTakesInput(PANE)).toBe(input), { timeout: 10_000 })
  await takes(true)
  program?.write('sleep 100\r')
  await takes(false)
})

test('a shell in a terminal that the agent opened for itself does not count', async () => {
  const agent = `
    const shell = require('node-pty').spawn('/bin/sh', ['-i'], { env: process.env })
    shell.onData((data) => process.stdout.write(data))`
  await run(process.execPath, ['-e', agent])
  expect(await shellTakesInput(PANE)).toBe(false)
})

test('the same pane of a copied profile is another one', async () => {
  await run('/bin/sh', ['-i'], '/other/control.json')
  expect(await shellTakesInput(PANE)).toBe(false)
})
