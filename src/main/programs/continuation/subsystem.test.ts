import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Launch } from '#main/programs/terminals'
import { createEvents } from '#shared/base'
import type { AgentStatus, AgentStatusEvent } from '#shared/programs/harness'
import { type ContinuationDeps, createContinuation } from './subsystem.ts'

const PROMPT = ['─'.repeat(20), '❯ ', '─'.repeat(20)]
const options = { paneId: 'p', agent: 'claude', agentSessionId: '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d' }

let folder: string

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => {})
  folder = mkdtempSync(join(tmpdir(), 'continuation-'))
  vi.stubEnv('YELTO_DATA_DIR', folder)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

/** The application starts, and with it Claude Code in a pane, which then does what a test says. */
function start() {
  const harness = createEvents<Record<string, unknown[]>>('harness')
  const terminals = createEvents<Record<string, unknown[]>>('terminals')
  const screens = createEvents<Record<string, unknown[]>>('mirror')
  const typed: string[] = []
  const relaunch = vi.fn(async () => {
    shown = undefined
    terminals.emit('exited', { paneId: 'p', asked: true })
    terminals.emit('spawned', { options, extras: {} })
    return true
  })
  let hasEnded = false
  let shown: string[] | undefined
  let last: AgentStatusEvent | undefined
  const rows = () =>
    shown ?? (last?.status === 'working' ? [`✻ Compacting conversation… (${Date.now()}s)`, ...PROMPT] : PROMPT)
  const continuation = createContinuation({
    shell: { on: () => () => {}, broadcast() {} },
    terminals: { ...terminals, has: () => true, notePane() {}, watchers: {}, mirror: { ...screens, rows } },
    harness: {
      ...harness,
      statusOf: () => last?.status,
      isCompacting: () => last?.event === 'PreCompact',
      showsWork: () => last?.status === 'working',
      prompts: { asksHuman: () => false, hasDraft: () => false, agentEnded: async () => hasEnded },
    },
    paneHands: {
      on() {},
      expect: () => () => {},
      relaunch,
      async submit(_paneId: string, text: string) {
        typed.push(text)
        return { ok: true }
      },
    },
    conversations: { fileOf: async () => undefined },
  } as unknown as ContinuationDeps)
  continuation.loadInterruptedTurns()
  terminals.emit('spawned', { options, extras: {} })
  return {
    typed,
    relaunch,
    /** Answers whether Claude Code is to go on with a conversation that it has. */
    async launch() {
      const launch: Launch = {
        options: { ...options, agent: 'claude', workspaceId: 'w', cwd: folder, resume: true },
        extras: { env: { CLAUDE_CONFIG_DIR: folder }, settingsEnv: {}, configOverrides: [] },
        background: false,
      }
      await continuation.stages.locate.run(launch)
      return launch.extras.sessionExists
    },
    hook: () => harness.emit('claudeHook', { paneId: 'p', event: 'SessionStart' }),
    async show(rows: string[], ended = true) {
      hasEnded = ended
      shown = rows
      screens.emit('screen', 'p', rows, true)
      await wait(0)
    },
    offers: () => continuation.requests['turns:offer']().map(({ paneId }) => paneId),
    resume: () => continuation.requests['turns:resume'](['p']),
    report(status: AgentStatus, event = 'Test') {
      last = { paneId: 'p', status, event, ts: 1 }
      harness.emit('status', last, 'claude')
    },
    /** Codex begins a turn by itself, as it does for a goal. */
    begin: () => harness.emit('turnBegan', 'p'),
    quit: () => continuation.quit.first[0]?.run(),
  }
}

const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test('a conversation that Claude Code keeps in a home of the project goes on, though it is not found', async () => {
  const entry = { agent: 'claude', seenAt: Date.now() }
  writeFileSync(join(folder, 'resume-turns.json'), JSON.stringify({ v: 1, panes: { p: entry }, offer: {} }))
  const { launch, show, hook, resume, typed, relaunch } = start()
  expect(await launch()).toBe(false)
  const refusal = [`Error: Session ID ${options.agentSessionId.slice(0, 9)}`, `${options.agentSessionId.slice(9)} is`]
  const rows = [...refusal, 'already in use.', '$ ']
  hook()
  await show(rows)
  expect(await launch()).toBe(false)
  await show(['$ '])
  await resume()
  await show(rows, false)
  expect(relaunch).not.toHaveBeenCalled()
  await show(rows)
  await show(rows)
  expect(relaunch.mock.calls).toEqual([['p']])
  expect(await launch()).toBe(true)
  await show(PROMPT, false)
  await wait(5000)
  expect(typed).toEqual(['Продолжай'])
})

test.each<[state: string, statuses: AgentStatus[], told: unknown]>([
  ['was at work', ['working'], 'Продолжай'],
  ['asked something', ['working', 'waiting'], expect.stringMatching(/^Продолжай\. .*задай вопрос ещё раз/)],
  ['had got its answer', ['working', 'waiting', 'working'], 'Продолжай'],
])(
  'an agent that %s when the application quit goes on, and decides no open question by itself',
  async (_, statuses, told) => {
    const before = start()
    for (const status of statuses) before.report(status)
    before.quit()
    const { typed, offers, resume } = start()
    expect(offers()).toEqual(['p'])
    await resume()
    await wait(5000)
    expect(typed).toEqual([told])
  },
)

test.each(['before', 'after'])(
  'an agent whose conversation is made shorter %s the user wants it to go on does so after that',
  async (when) => {
    const entry = { agent: 'claude', seenAt: Date.now() }
    writeFileSync(join(folder, 'resume-turns.json'), JSON.stringify({ v: 1, panes: { p: entry }, offer: {} }))
    const { typed, offers, resume, report } = start()
    if (when === 'after') await resume()
    report('working', 'PreCompact')
    if (when === 'before') {
      expect(offers()).toEqual(['p'])
      await resume()
    }
    await wait(180_000)
    expect(typed).toEqual([])
    report('idle')
    await wait(5000)
    expect(typed).toEqual(['Продолжай'])
  },
)

test('an agent that goes on by itself after a restart is not told to, also when the user stops it', async () => {
  const entry = { agent: 'claude', seenAt: Date.now() }
  writeFileSync(join(folder, 'resume-turns.json'), JSON.stringify({ v: 1, panes: { p: entry }, offer: {} }))
  const { typed, resume, report, begin } = start()
  await resume()
  begin()
  report('working')
  await wait(60_000)
  report('idle')
  await wait(5000)
  expect(typed).toEqual([])
})
