// Tasks in real panes, with stand-ins for the agent programs: how a turn may end without an answer.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { fakePage, listed } from '#bridge/testing'
import { noWorkspaces } from '#main/base/platform/testing'
import { syncClaudeHooks } from '#main/programs/harness'
import { createTestHarness, receiveHooks } from '#main/programs/harness/testing'
import { createPaneHands, type PaneHands } from '#main/programs/pane-hands'
import { type TestTerminals, testSettings } from '#main/programs/terminals/testing'
import { silentSpeaker } from '#main/voice/testing'
import type { WorkspaceReport } from '#shared/assistant'
import { RESUME_TEXT } from '#shared/programs/harness'
import type { SpawnOptions } from '#shared/programs/terminals'
import { type AgentHome, createAgentHome } from '../../../../tests/agents/home.ts'
import { createWorkspaceAgents, type WorkspaceAgentsService } from './subsystem.ts'

const BUSY = { timeout: 80_000, interval: 50 }
const CLAUDE = { agent: 'claude' }
const CODEX = { agent: 'codex' }
const OPENCODE = { agent: 'custom', customCommand: 'opencode' }

let agents: AgentHome
let terminals: TestTerminals
let service: WorkspaceAgentsService
let paneHands: PaneHands
let stopHooks: () => Promise<void>
const panes = new Map<string, SpawnOptions>()
const reports: WorkspaceReport[] = []
const answered: string[] = []

beforeAll(async () => {
  agents = createAgentHome()
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  for (const name of ['YELTO_DATA_DIR', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR', 'XDG_DATA_HOME']) vi.stubEnv(name, undefined)
  vi.stubEnv('YELTO_PROFILE', 'default')
  const settings = testSettings({ shell: '/bin/bash', codexHooks: true })
  const test = createTestHarness(settings)
  terminals = test.terminals
  terminals.stages.push(test.harness.stages.attach)
  await syncClaudeHooks(true)
  test.harness.on('answered', (paneId, text) => void answered.push(`${paneId}: ${text}`))
  stopHooks = await receiveHooks(test.harness, agents.home)
  const inPage = fakePage({
    // Each pane is in a workspace with its own name.
    list: () =>
      listed(
        [...panes.values()].map(({ paneId, agent, customCommand }) => ({
          id: paneId,
          panes: [{ id: paneId, title: 'Агент', agent: agent as 'claude', customCommand }],
        })),
      ),
    ensurePane({ paneId }) {
      terminals.requests['pty:spawnBackground'](panes.get(paneId) ?? expect.fail('no such pane'))
      return { ok: true, spawned: true }
    },
  })
  const shell = { ...test.shell, inPage }
  paneHands = createPaneHands({ ...test, shell, runsIn: async () => '' })
  service = createWorkspaceAgents({
    stored: { on: () => () => {}, state: noWorkspaces },
    ...test,
    settings,
    shell,
    continuation: { goesOn: () => false, isOffered: () => false },
    sleep: { leavesWork: () => false },
    limitFallback: { goesOn: () => false },
    paneHands,
    speaker: silentSpeaker,
  })
  service.on('report', (report) => reports.push(report))
})
afterAll(async () => {
  for (const { run } of service.quit.kills) await run()
  await terminals.shutdown()
  await stopHooks()
  vi.unstubAllEnvs()
  agents.remove()
})

const press = (paneId: string, data: string) => terminals.requests['pty:input']({ paneId, data, binary: false })
/** OpenCode wants a second Esc, and hears nothing while it changes its screen. */
const interrupt = (paneId: string) =>
  vi.waitFor(
    () => {
      press(paneId, '\x1b')
      expect(terminals.mirror.screen(paneId)).not.toMatch(WORKS)
    },
    { ...BUSY, interval: 1000 },
  )
const kill = (paneId: string) => {
  const run = agents.runs().findLast(({ env }) => env.YELTO_PANE_ID === paneId)
  process.kill(run?.pid ?? expect.fail('no program'), 'SIGKILL')
}
const WORKS = /esc (?:again )?to interrupt|esc interrupt/
const STOPPED = 'ход терминала прерван'
const SILENT = 'терминал закончил ход без ответа'
const FAILED = 'ход терминала оборвался ошибкой'

interface Case {
  name: string
  pane: Partial<SpawnOptions>
  /** What the pane is asked to do; else it works until it is ended. */
  task?: string
  end?(paneId: string): unknown
  reason: string
}

/** Gives a new pane a task of the global agent; resolves when it has got it. */
async function give(pane: Partial<SpawnOptions>, task: string) {
  const paneId = `end-${process.pid}-${panes.size}`
  const size = { cols: 100, rows: 30 }
  panes.set(paneId, { paneId, workspaceId: paneId, cwd: agents.project, agent: 'claude', ...size, ...pane })
  const answer = join(agents.home, paneId)
  writeFileSync(answer, JSON.stringify({ reply: 'Отдаю', send: [{ pane: paneId, text: task }] }))
  const order = { requestId: paneId, workspaceId: paneId, text: `посчитай; файл ${answer};` }
  expect(await service.delegate(order)).toEqual({})
  const log = () => service.requests['yeltWs:get'](paneId).log
  await vi.waitFor(() => expect(log()).toContainEqual(expect.objectContaining({ state: 'delivered' })), BUSY)
  return { paneId, log }
}

async function typeLine(paneId: string, text: string) {
  press(paneId, text)
  await vi.waitFor(() => expect(terminals.mirror.screen(paneId)).toContain(text), BUSY)
  press(paneId, '\r')
}

test.concurrent.each<Case>([
  { name: 'Claude Code is interrupted', pane: CLAUDE, end: interrupt, reason: STOPPED },
  { name: 'Claude Code dies', pane: CLAUDE, end: kill, reason: STOPPED },
  { name: 'Claude Code says nothing', pane: CLAUDE, task: 'думай 5; ответь', reason: SILENT },
  { name: 'Codex is interrupted', pane: CODEX, end: interrupt, reason: STOPPED },
  { name: 'Codex dies', pane: CODEX, end: kill, reason: STOPPED },
  { name: 'Codex says nothing', pane: CODEX, task: 'думай 10; ответь', reason: SILENT },
  { name: 'OpenCode is interrupted', pane: OPENCODE, end: interrupt, reason: STOPPED },
  { name: 'OpenCode dies', pane: OPENCODE, end: kill, reason: STOPPED },
  { name: 'OpenCode says nothing', pane: OPENCODE, task: 'думай 5; ответь', reason: SILENT },
  { name: 'OpenCode fails', pane: OPENCODE, task: 'думай 5; лимит', reason: `${FAILED}: Кончилась квота провайдера` },
  {
    name: 'the pane is closed',
    pane: CLAUDE,
    end: (paneId) => terminals.requests['pty:kill']({ paneId }),
    reason: 'Терминал закрыт до ответа',
  },
])('a task ends when $name, and the next answer is not its own', async (ending) => {
  const { pane, task = 'инструмент ls; думай 600', end, reason } = ending
  const { paneId, log } = await give(pane, task)
  if (end) {
    await vi.waitFor(() => expect(terminals.mirror.screen(paneId)).toMatch(WORKS), BUSY)
    await end(paneId)
  }
  const report = () => reports.find(({ requestId }) => requestId === paneId)
  await vi.waitFor(() => expect(report()).toMatchObject({ error: reason }), BUSY)
  if (end === kill || !terminals.has(paneId)) return

  await typeLine(paneId, 'ответь 42')
  await vi.waitFor(() => expect(answered).toContain(`${paneId}: 42`), BUSY)
  expect(log().at(-1)).toMatchObject({ kind: 'note', text: `«Агент»: ${reason}` })
})

test.concurrent.each([
  { name: 'Claude Code', by: 'the application', pane: CLAUDE },
  { name: 'Codex', by: 'the user', pane: CODEX },
  { name: 'OpenCode', by: 'the application', pane: OPENCODE },
])('a task that a limit has stopped in $name gets the answer after all when $by has it go on', async ({ pane, by }) => {
  const { paneId, log } = await give(pane, 'думай 5; лимит 5:00 PM')
  const told = () => reports.filter(({ requestId }) => requestId === paneId)
  await vi.waitFor(() => expect(told()).toMatchObject([{ error: expect.stringContaining(FAILED) }]), BUSY)
  const words = by === 'the user' ? 'продолжай.' : RESUME_TEXT
  // Whoever looks at his limits first gives the agent nothing else to do.
  for (const line of ['/status', words]) {
    if (by === 'the user') await typeLine(paneId, line)
    else expect(await paneHands.submit(paneId, line)).toEqual({ ok: true })
  }
  await vi.waitFor(() => expect(told()).toHaveLength(2), BUSY)
  expect(log()).toContainEqual(expect.objectContaining({ kind: 'result', text: `Готово: ${words}` }))
})
