// A conversation on its way into a program that asks the user something before it takes a prompt: a real terminal with a
// program of our own.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from 'vitest'
import { noWorkspaces } from '#main/base/platform/testing'
import { createConversations } from '#main/programs/conversations'
import { createTestHarness } from '#main/programs/harness/testing'
import { createPaneHands, type PaneHands } from '#main/programs/pane-hands'
import { sessionRegistry } from '#main/programs/sessions'
import { type TestTerminals, testSettings } from '#main/programs/terminals/testing'
import { type AgentHome, createAgentHome } from '../../../../tests/agents/home.ts'
import { createHandoffs, type Handoffs } from './subsystem.ts'

const BUSY = { timeout: 60_000, interval: 50 }
const PANE = `asking-${process.pid}`

/** Loses what is typed before it listens, and takes an Enter within a text for a line end. */
const ASKING = `
const { stdin, stdout } = process
stdin.setRawMode(true)
stdout.write('\\x1b[?1049h\\x1b[HDo you trust this folder?\\r\\n● 1. Trust folder\\r\\n  2. Leave\\r\\n')
stdin.once('data', () => {
  stdout.write('\\x1b[2J\\x1b[HLoading')
  setTimeout(() => {
    stdout.write('\\x1b[2J\\x1b[H> ')
    stdin.on('data', (data) => stdout.write(String(data) === '\\r' ? '\\r\\nSent\\r\\n> ' : data))
  }, 1500)
})`

let agents: AgentHome
let terminals: TestTerminals
let handoffs: Handoffs
let submit: MockInstance<PaneHands['submit']>
const notes: string[] = []
const screen = () => terminals.mirror.screen(PANE)

beforeEach(() => {
  agents = createAgentHome()
  writeFileSync(join(agents.project, 'asking.cjs'), ASKING)
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  for (const name of ['YELTO_DATA_DIR', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR', 'CLAUDECODE']) vi.stubEnv(name, undefined)
  const settings = testSettings({ shell: '/bin/bash' })
  const made = createTestHarness(settings)
  const { shell, harness, network } = made
  terminals = made.terminals
  notes.length = 0
  vi.spyOn(terminals, 'notePane').mockImplementation((_, note) => void notes.push(note))
  terminals.stages.push(harness.stages.attach)
  const conversations = createConversations({
    sessionsDir: join(agents.home, 'conversations'),
    settings,
    state: noWorkspaces,
    adapters: sessionRegistry,
    isPaneAlive: terminals.has,
    isLimitLine: () => false,
    inChats: async () => [],
  })
  const paneHands = createPaneHands({ shell, terminals, harness, runsIn: async () => '' })
  submit = vi.spyOn(paneHands, 'submit')
  const stored = { state: noWorkspaces }
  handoffs = createHandoffs({ settings, conversations, shell, stored, terminals, paneHands, network })
})
afterEach(async () => {
  vi.restoreAllMocks()
  await terminals.shutdown()
  vi.unstubAllEnvs()
  agents.remove()
})

const start = () =>
  terminals.requests['pty:spawnBackground']({
    paneId: PANE,
    workspaceId: 'w',
    agent: 'custom',
    customCommand: 'node asking.cjs',
    cwd: agents.project,
    cols: 100,
    rows: 30,
  })
const shows = (text: string | RegExp) => vi.waitFor(() => expect(screen()).toMatch(text), BUSY)

test.each([
  ['comes once the user has answered', false],
  ['goes into no program that he starts in its place', true],
])('the conversation %s', async (_, isRestarted) => {
  handoffs.seeds.stashSeed(PANE, { agent: 'custom', seedPrompt: 'Продолжи беседу' })
  start()
  await vi.waitFor(() => expect(notes).toHaveLength(1), BUSY)
  // He takes his time.
  const now = performance.now.bind(performance)
  vi.spyOn(performance, 'now').mockImplementation(() => now() + 60_000)
  if (isRestarted) {
    terminals.kill(PANE)
    await vi.waitFor(() => expect(terminals.has(PANE)).toBe(false), BUSY)
    start()
  }
  await shows('Trust folder')
  terminals.requests['pty:input']({ paneId: PANE, data: '1', binary: false })
  await shows(/^>/m)
  expect(await submit.mock.results[0]?.value).toMatchObject({ ok: !isRestarted })
  if (isRestarted) expect(screen()).not.toContain('беседу')
  else await shows(/^> Продолжи беседу\nSent$/m)
  expect(notes).toEqual(['Ответьте на вопрос в панели — после этого продолжу сам.'])
})
