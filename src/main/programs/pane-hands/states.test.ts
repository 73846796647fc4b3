// What becomes of a text in each state of a pane, whatever runs there and however it was started. Real shells with stand-ins
// for the agent programs, all panes at once.
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import type { Harness } from '#main/programs/harness'
import { createTestHarness } from '#main/programs/harness/testing'
import { type TestTerminals, testSettings } from '#main/programs/terminals/testing'
import { type Delivered, PASTE_END, PASTE_START, type SpawnOptions } from '#shared/programs/terminals'
import { type AgentHome, createAgentHome } from '../../../../tests/agents/home.ts'
import type { SubmitOptions } from './submission.ts'
import { createPaneHands, type PaneHands } from './subsystem.ts'

const BUSY = { timeout: 60_000, interval: 50 }
const CLAUDE = { agent: 'claude' }
const CODEX = { agent: 'codex' }
const OWN_CLAUDE = { agent: 'custom', customCommand: 'claude --verbose' }
const OWN_CODEX = { agent: 'custom', customCommand: 'codex --search' }
const SHELL = { agent: 'shell' }

let agents: AgentHome
let terminals: TestTerminals
let harness: Harness
let paneHands: PaneHands
const panes = new Map<string, SpawnOptions>()
/** A project about which Claude Code asks whether the user trusts it. */
let stranger: string

beforeAll(() => {
  agents = createAgentHome()
  stranger = join(agents.project, 'stranger')
  mkdirSync(stranger)
  const projects = { [realpathSync(stranger)]: { hasTrustDialogAccepted: false } }
  writeFileSync(join(agents.home, '.claude.json'), JSON.stringify({ projects }))
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  for (const name of ['YELTO_DATA_DIR', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR', 'CLAUDECODE']) vi.stubEnv(name, undefined)
  ;({ terminals, harness } = createTestHarness(testSettings({ shell: '/bin/bash' })))
  terminals.stages.push(harness.stages.attach)
  const inPage = fakePage({
    ensurePane({ paneId }) {
      const pane = panes.get(paneId)
      if (!pane) throw new Error(`панель не найдена: ${paneId}`)
      terminals.requests['pty:spawnBackground'](pane)
      return { ok: true, spawned: true }
    },
  })
  paneHands = createPaneHands({ shell: { inPage }, terminals, harness, runsIn: async () => '' })
})
afterAll(async () => {
  await terminals.shutdown()
  vi.unstubAllEnvs()
  agents.remove()
})

class TestPane {
  constructor(
    readonly paneId: string,
    readonly options: SpawnOptions,
  ) {}
  screen = () => terminals.mirror.screen(this.paneId)
  start = () => terminals.requests['pty:spawnBackground'](this.options)
  press = (data: string) => terminals.requests['pty:input']({ paneId: this.paneId, data, binary: false })
  /** The pane's program has come up, and Claude Code has said so. */
  async ready() {
    await harness.prompts.waitForReady(this.paneId)
    if (!this.screen().includes('Claude Code')) return
    harness.hooks.claude({ paneId: this.paneId, event: 'SessionStart', firedAt: Date.now(), source: 'startup' })
  }
  shows = (text: string | RegExp) => vi.waitFor(() => expect(this.screen()).toMatch(text), BUSY)
  /** All that was typed into the agent programs of the pane. */
  taken = () =>
    agents
      .runs()
      .filter(({ env }) => env.YELTO_PANE_ID === this.paneId)
      .flatMap((run) => run.input().map(({ data }) => data))
      .join('')
}

const READY = /^[❯›](?: |$)/m
const ASKS = /^ ?[❯›] 1\. /m

/** The pane's program rests. */
const free = async (pane: TestPane) => {
  pane.start()
  await pane.shows(READY)
  await pane.ready()
}
/** An Enter in one piece with a text is a part of it. */
const send = (prompt: string, shown: string | RegExp) => async (pane: TestPane) => {
  pane.press(prompt)
  await pane.shows(prompt)
  pane.press('\r')
  await pane.shows(shown)
}
const after = (prompt: string, shown: string | RegExp) => async (pane: TestPane) => {
  await free(pane)
  await send(prompt, shown)(pane)
}
const asks = after('спроси touch made', ASKS)
const atShell = async (pane: TestPane) => {
  pane.start()
  await pane.shows(/^\$/m)
}
/** The human starts the program in a shell. */
const byHand = (program: string, then?: (pane: TestPane) => Promise<void>) => async (pane: TestPane) => {
  await atShell(pane)
  pane.press(`${program}\r`)
  await pane.shows(READY)
  await pane.ready()
  await then?.(pane)
}
const typed =
  (text: string, shown = text) =>
  async (pane: TestPane) => {
    pane.press(text)
    await pane.shows(shown)
  }

const TRUST = 'ответить может только он сам'
const QUESTION = 'в терминале открыт список или диалог'
const DRAFT = 'в строке ввода терминала текст человека'
const ENDED = 'программа агента в терминале завершилась'

interface State {
  name: string
  pane: Partial<SpawnOptions>
  before?(pane: TestPane): Promise<void>
  options?: SubmitOptions
  /** What the human does while the text waits. */
  meanwhile?(pane: TestPane): void
  /** Why it was not delivered. */
  refused?: string
  /** The pane works in the project of a stranger. */
  strange?: true
  /** What a shell makes of the text. */
  ran?: string
}

test.concurrent.each<State>([
  { name: 'Claude Code that has not started', pane: CLAUDE },
  { name: 'Claude Code that is just starting', pane: CLAUDE, before: async (pane) => void pane.start() },
  {
    name: 'Claude Code that is just starting, for a sender who takes it for ready',
    pane: CLAUDE,
    before: async (pane) => void pane.start(),
    options: { skipWait: true },
  },
  {
    name: 'Claude Code that is being put to sleep',
    pane: CLAUDE,
    async before(pane) {
      await free(pane)
      terminals.suspend(pane.paneId, false)
    },
  },
  { name: 'Claude Code that asks for trust in the folder', pane: CLAUDE, strange: true, refused: TRUST },
  {
    name: 'Claude Code that is trusted while the text waits',
    pane: CLAUDE,
    strange: true,
    options: { wait: 60_000 },
    meanwhile(pane) {
      pane.press('\x1b[B')
      setTimeout(pane.press, 500, '\r')
    },
  },
  {
    name: 'Claude Code whose pane becomes a terminal while the text waits',
    pane: CLAUDE,
    strange: true,
    options: { wait: 60_000 },
    meanwhile({ paneId, options }) {
      terminals.kill(paneId)
      const ended = () => expect(terminals.has(paneId)).toBe(false)
      void vi.waitFor(ended, BUSY).then(() => terminals.requests['pty:spawnBackground']({ ...options, ...SHELL }))
    },
    refused: ENDED,
  },
  { name: 'Claude Code at rest', pane: CLAUDE, before: free },
  { name: 'Claude Code at work', pane: CLAUDE, before: after('думай 8', 'esc to interrupt') },
  {
    name: 'Claude Code that is started anew while the text waits for the end of its turn',
    pane: CLAUDE,
    async before(pane) {
      await after('думай 60', 'esc to interrupt')(pane)
      harness.hooks.claude({ paneId: pane.paneId, event: 'UserPromptSubmit', firedAt: Date.now() })
      setTimeout(terminals.kill, 500, pane.paneId)
    },
    options: { afterTurn: true, wait: 60_000 },
  },
  {
    name: 'Claude Code whose last turn failed until the human signs in',
    pane: CLAUDE,
    async before(pane) {
      await free(pane)
      const failed = { event: 'StopFailure', error: 'authentication_failed', firedAt: Date.now() }
      harness.hooks.claude({ paneId: pane.paneId, ...failed })
      expect(harness.statusOf(pane.paneId)).toBe('waiting')
    },
    options: { afterTurn: true, wait: 60_000, onWait: expect.unreachable },
  },
  { name: 'Claude Code with an open question', pane: CLAUDE, before: asks, refused: QUESTION },
  {
    name: 'Claude Code whose question is answered while the text waits',
    pane: CLAUDE,
    before: asks,
    options: { wait: 60_000, onWait: (reason) => expect(reason).toContain(QUESTION) },
    meanwhile: (pane) => pane.press('1'),
  },
  { name: 'Claude Code with an open list', pane: CLAUDE, before: after('/model', 'Select'), refused: QUESTION },
  {
    name: 'Claude Code with a draft',
    pane: CLAUDE,
    before: async (pane) => free(pane).then(() => typed('мой чер')(pane)),
    refused: DRAFT,
  },
  {
    name: 'Claude Code whose draft is sent while the text waits',
    pane: CLAUDE,
    before: async (pane) => free(pane).then(() => typed('мой чер')(pane)),
    options: { wait: 60_000, behindDraft: true },
    meanwhile: (pane) => pane.press('\r'),
  },
  { name: 'Claude Code that has ended', pane: CLAUDE, before: after('выйди 0', /^\$ ?$/m), refused: ENDED },
  { name: 'Codex with an open question', pane: CODEX, before: asks, refused: QUESTION },
  { name: 'a command that is Claude Code', pane: OWN_CLAUDE, before: free },
  { name: 'a command that is Claude Code with a question', pane: OWN_CLAUDE, before: asks, refused: QUESTION },
  { name: 'a command that is Codex with a question', pane: OWN_CODEX, before: asks, refused: QUESTION },
  { name: 'Claude Code by hand', pane: SHELL, before: byHand('claude') },
  {
    name: 'Claude Code by hand with a question',
    pane: SHELL,
    before: byHand('claude', send('спроси touch made', ASKS)),
    refused: QUESTION,
  },
  { name: 'Claude Code by hand with a draft', pane: SHELL, before: byHand('claude', typed('чер')), refused: DRAFT },
  { name: 'a shell that has not started', pane: SHELL, ran: 'моя: command not found' },
  { name: 'a shell at rest', pane: SHELL, before: atShell, ran: 'моя: command not found' },
  {
    name: 'a shell with a begun command',
    pane: SHELL,
    before: async (pane) => atShell(pane).then(() => typed('rm -r')(pane)),
    refused: DRAFT,
  },
  {
    name: 'a shell with a begun command, and the time of day behind it',
    pane: SHELL,
    async before(pane) {
      await atShell(pane)
      pane.press(String.raw`PS1='$ \[\e[s\e[60G12:30\e[u\]'`)
      pane.press('\r')
      await pane.shows(/^\$ +12:30$/m)
      await typed('rm -r')(pane)
    },
    refused: DRAFT,
  },
  {
    name: 'a shell with a command that was left there for the human',
    pane: SHELL,
    async before(pane) {
      await atShell(pane)
      expect(await paneHands.press(pane.paneId, { text: 'rm -r', enter: false })).toEqual({ ok: true })
      await pane.shows('rm -r')
    },
    refused: DRAFT,
  },
  {
    name: 'a shell with a suggestion of several lines, of which the last one takes two rows',
    pane: SHELL,
    async before(pane) {
      await atShell(pane)
      terminals.typeForUser(pane.paneId, `${PASTE_START}ls\nrm -r ${'x'.repeat(120)}${PASTE_END}`)
      await pane.shows(/^x+$/m)
    },
    refused: DRAFT,
  },
  {
    name: 'a shell with a recalled command',
    pane: SHELL,
    async before(pane) {
      await atShell(pane)
      pane.press('echo made\r')
      await pane.shows(/^made\n\$/m)
      pane.press('\x1b[A')
      await pane.shows(/^made\n\$ echo made/m)
    },
    refused: DRAFT,
  },
  {
    name: 'a shell in which a program asks',
    pane: SHELL,
    async before(pane) {
      await atShell(pane)
      pane.press('touch made; rm -i made\r')
      await pane.shows(/made'\?$/m)
    },
    refused: QUESTION,
  },
  {
    name: 'a shell with an open editor',
    pane: SHELL,
    async before(pane) {
      await atShell(pane)
      // The editor itself must have drawn this: before it has started, the shell would take the text.
      pane.press("printf '\\033[?1049h\\033[Hopen' >editor; cat editor -\r")
      await pane.shows(/^open/m)
    },
    refused: 'во весь экран',
  },
  {
    name: 'a shell whose begun command was taken back',
    pane: SHELL,
    before: async (pane) => atShell(pane).then(() => pane.press('ls\x1b[D\x15\x0b')),
    ran: 'моя: command not found',
  },
  {
    name: 'a shell in which Claude Code was run by hand',
    pane: SHELL,
    before: byHand('claude', send('выйди 0', /^\$ ?$/m)),
    ran: 'моя: command not found',
  },
  {
    name: 'the same shell, for a text that only an agent may get',
    pane: SHELL,
    before: byHand('claude', send('выйди 0', /^\$ ?$/m)),
    options: { forAgent: true },
    refused: ENDED,
  },
])('$name', async (state) => {
  const { name, pane: options, before, options: how, meanwhile, refused, strange, ran } = state
  const paneId = `state-${process.pid}-${panes.size}`
  const pane = new TestPane(paneId, {
    paneId,
    workspaceId: 'w',
    agent: 'claude',
    cwd: strange ? stranger : agents.project,
    cols: 100,
    rows: 30,
    ...options,
  })
  panes.set(paneId, pane.options)
  await before?.(pane)
  const had = pane.taken()
  const onWait = (reason: string) => {
    how?.onWait?.(reason)
    meanwhile?.(pane)
  }
  const answer = await paneHands.submit(paneId, 'моя задача', { ...how, onWait })
  expect(answer, `${name}:\n${pane.screen()}`).toEqual(
    refused ? { ok: false, reason: expect.stringContaining(refused) } : ({ ok: true } satisfies Delivered),
  )
  if (refused) expect(pane.taken()).toBe(had)
  else if (ran) await pane.shows(ran)
  else await vi.waitFor(() => expect(pane.taken()).toMatch(/моя задача(?:\x1b\[201~)?\r$/), BUSY)
})

test('a pane that was closed', async () => {
  expect(await paneHands.submit('closed', 'моя задача')).toEqual({ ok: false, reason: 'терминал уже закрыт' })
})

// As on Windows, no shell is left when the program ends.
test.each([
  ['a text', 'exec claude', false],
  ['a text for the time after its turn', 'exec claude', true],
  ['a text that comes while the program ends', "exec bash -c 'claude; sleep 2'", false],
])('who does not trust the folder is not asked again because of %s', async (_, customCommand, afterTurn) => {
  const paneId = `distrusted-${process.pid}-${panes.size}`
  const program = { agent: 'custom', customCommand }
  const pane = new TestPane(paneId, { paneId, workspaceId: 'w', cwd: stranger, cols: 100, rows: 30, ...program })
  panes.set(paneId, pane.options)
  const onWait = () => void pane.shows('❯ No, exit').then(() => pane.press('\r'))
  const answer = await paneHands.submit(paneId, 'моя задача', { wait: 20_000, afterTurn, onWait })
  expect(answer).toEqual({ ok: false, reason: expect.stringContaining('завершилась') })
  expect([terminals.has(paneId), pane.taken()]).toEqual([false, '\r'])
})

test.each([
  ['a shell', SHELL],
  ['the shell that an agent has left', { agent: 'custom', customCommand: 'claude --version' }],
])('%s that takes no pastes runs each line of a text as it stands, and none without an Enter', async (_, program) => {
  const paneId = `plain-${program.agent}-${process.pid}`
  const pane = new TestPane(paneId, {
    paneId,
    workspaceId: 'w',
    cwd: agents.project,
    cols: 100,
    rows: 30,
    ...program,
  })
  panes.set(paneId, pane.options)
  await atShell(pane)
  pane.press("PS1='plain $ ' exec dash\r")
  await pane.shows(/^plain \$ ?$/m)
  const submitted = await paneHands.submit(paneId, 'cd /usr\necho "1 $PWD"')
  expect(submitted.ok).toBe(program === SHELL)
  if (submitted.ok) await pane.shows(/1 \/usr$/m)
  expect(await paneHands.press(paneId, { text: 'cd /\r\necho "2 $PWD"\n', enter: true })).toEqual({ ok: true })
  await pane.shows(/2 \/$/m)
  expect(await paneHands.press(paneId, { text: 'echo\n  3', enter: false })).toEqual({ ok: true })
  await pane.shows(/plain \$ echo 3$/m)
  expect(pane.screen()).not.toContain('not found')
})
