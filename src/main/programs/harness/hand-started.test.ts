import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testSettings } from '#main/programs/terminals/testing'
import { createWinPlatform, platform } from '#shared/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { firstProcessNote, holdsPane } from './prompts/waiting-shell.ts'
import { createTestHarness } from './testing.ts'

function setUp() {
  const home = mkdtempSync(join(tmpdir(), 'hand-started-'))
  vi.stubEnv('HOME', home)
  const { terminals, harness, shell } = createTestHarness(testSettings({ shell: '/bin/bash' }))
  onTestFinished(async () => {
    await terminals.shutdown()
    vi.unstubAllEnvs()
    removeFolder(home)
  })
  terminals.stages.push(harness.stages.attach)
  const start = (paneId: string, pane: object) =>
    terminals.requests['pty:spawn']({ paneId, workspaceId: 'w', cwd: home, agent: 'shell', ...pane })
  return { home, terminals, harness, shell, start }
}

test('an agent that the user has started in a terminal gets its commands, and ends with it', async () => {
  const { terminals, harness, start } = setUp()
  start('p', {})
  await vi.waitFor(() => expect(terminals.has('p')).toBe(true), { timeout: 10_000 })
  terminals.requests['pty:input']({ paneId: 'p', data: "bash -c 'exec -a claude sleep 100'\r", binary: false })
  harness.hooks.claude({ paneId: 'p', event: 'SessionStart', firedAt: Date.now() })
  const programs = async () => [await harness.programInTerminal('p'), await harness.userProgram('p')]
  await vi.waitFor(async () => expect(await programs()).toEqual(['sleep', '']), { timeout: 10_000 })
  expect(await harness.agentLeft('p')).toBe(false)
  terminals.requests['pty:input']({ paneId: 'p', data: '\x03', binary: false })
  await vi.waitFor(async () => expect(await harness.agentLeft('p')).toBe(true), { timeout: 10_000 })

  start('own', { agent: 'custom', customCommand: 'true' })
  start('codex', { agent: 'codex' })
  await vi.waitFor(() => expect(terminals.has('own') && terminals.has('codex')).toBe(true), { timeout: 10_000 })
  expect(['p', 'own', 'codex'].map(harness.isGuessed)).toEqual([true, true, false])
})

test.each([
  ['C:\\shop>', ''],
  ['C:\\shop>python train.py\r\nepoch 3 of 10', undefined],
])('where Windows lists no processes, a terminal that ends in %j runs %j', async (output, program) => {
  const { terminals, harness } = setUp()
  const { isWindows, shellPromptPatterns, processTable } = platform
  onTestFinished(() => void Object.assign(platform, { isWindows, shellPromptPatterns, processTable }))
  const windows = createWinPlatform({ run: async () => '' })
  Object.assign(platform, {
    isWindows: true,
    shellPromptPatterns: windows.shellPromptPatterns,
    processTable: windows.processTable,
  })
  mkdirSync(dirname(firstProcessNote('p')), { recursive: true })
  writeFileSync(firstProcessNote('p'), '5')
  terminals.mirror.feed('p', output)
  await new Promise<void>((resolve) => terminals.mirror.afterParsed('p', resolve))
  expect(await harness.userProgram('p')).toBe(program)
})

test('a pane goes on in the conversation that its user has begun by starting Claude Code anew', async () => {
  const { home, terminals, harness, shell, start } = setUp()
  const [first, second] = [randomUUID(), randomUUID()]
  const paneId = 'pane-1'
  start(paneId, { agent: 'claude', agentSessionId: first, customCommand: '' })
  await vi.waitFor(() => expect(terminals.has(paneId)).toBe(true), { timeout: 10_000 })
  terminals.requests['pty:input']({ paneId, data: "bash -c 'echo $$ >pid; exec sleep 100'\r", binary: false })
  const pid = await vi.waitFor(() => Number(readFileSync(join(home, 'pid'), 'utf8').match(/.+(?=\n)/)![0]), 10_000)
  const anew = vi.fn()
  harness.on('beganAnew', anew)
  const post = { paneId, event: 'SessionStart', source: 'startup', firedAt: Date.now() }
  // One that an agent runs somewhere else has the pane's id too.
  harness.hooks.claude({ ...post, sessionId: randomUUID(), pid: process.pid })
  harness.hooks.claude({ ...post, sessionId: second, pid })
  await vi.waitFor(() => expect(shell.inPage).toHaveBeenCalled(), { timeout: 10_000 })
  expect(shell.inPage.mock.calls).toEqual([['bindCodexSession', { paneId, sessionId: second }]])
  const told = [paneId, realpathSync(home)]
  await vi.waitFor(() => expect(anew.mock.calls).toEqual([told]), { timeout: 10_000 })
  // What it heard went with the conversation.
  harness.hooks.claude({ ...post, source: 'clear', sessionId: randomUUID(), pid })
  await vi.waitFor(() => expect(anew.mock.calls).toEqual([told, told]), { timeout: 10_000 })
})

test('a Claude Code in a tmux that was first opened from a pane does not speak for the one that has the pane', async () => {
  const { home, terminals, harness, shell, start } = setUp()
  const paneId = 'pane-1'
  start(paneId, { agent: 'claude', agentSessionId: randomUUID(), customCommand: '' })
  await vi.waitFor(() => expect(terminals.has(paneId)).toBe(true), { timeout: 10_000 })
  const begin = async (file: string) => {
    terminals.requests['pty:input']({ paneId, data: `bash -c 'echo $$ >${file}; exec sleep 100'\r`, binary: false })
    return vi.waitFor(() => Number(readFileSync(join(home, file), 'utf8').match(/.+(?=\n)/)![0]), 10_000)
  }
  const post = (pid: number, event: string, more = {}) =>
    harness.hooks.claude({ paneId, event, pid, firedAt: Date.now(), sessionId: randomUUID(), ...more })
  const isTold = (status: string) =>
    vi.waitFor(() => expect(harness.statusOf(paneId)).toBe(status), { timeout: 10_000 })

  const first = await begin('first')
  post(first, 'SessionStart', { source: 'startup' })
  await vi.waitFor(() => expect(shell.inPage).toHaveBeenCalledOnce(), { timeout: 10_000 })
  post(first, 'UserPromptSubmit')
  post(process.pid, 'Stop', { lastAssistantMessage: 'из tmux' })
  post(process.pid, 'SessionStart', { source: 'clear' })
  // Each look at the processes ends after those that were asked for before.
  for (const _ of [1, 2]) expect(await holdsPane(first, paneId)).toBe(true)
  expect(harness.statusOf(paneId)).toBe('working')
  // The user halts his program, and may open a tmux in the pane now.
  terminals.requests['pty:input']({ paneId, data: '\x1a', binary: false })
  await vi.waitFor(async () => expect(await holdsPane(first, paneId)).toBe(false), { timeout: 10_000 })
  post(process.pid, 'Stop', { lastAssistantMessage: 'в tmux' })
  await isTold('idle')
  const second = await begin('second')
  post(second, 'PermissionRequest')
  await isTold('waiting')
  expect(shell.inPage).toHaveBeenCalledOnce()
})
