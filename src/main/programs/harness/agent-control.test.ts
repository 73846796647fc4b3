// Prompts on their way into a real terminal, where a stand-in for Claude Code runs under a login shell.
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type TestTerminals, testSettings } from '#main/programs/terminals/testing'
import { type AgentHome, createAgentHome } from '../../../../tests/agents/home.ts'
import type { Harness } from './subsystem.ts'
import { createTestHarness } from './testing.ts'

// The machine may have no network but its loopback.
vi.mock('./resume/vendor-online.ts', () => ({ createVendorOnline: () => async () => true }))

/** No other test may have it: the end of a pane takes along every process that carries its id. */
const PANE = `controlled-${process.pid}`

let agents: AgentHome
let terminals: TestTerminals
let harness: Harness
let screen: () => string
/** when a text or an Enter was last written; the program may read either late */
let written: { text: number; enter: number }

const settled = <T>(read: () => T) => vi.waitFor(read, { timeout: 15_000, interval: 50 })
const submit = (text: string) => harness.prompts.submit(PANE, text)
const claude = () => settled(() => agents.runs('claude')[0] ?? expect.fail('claude has not started'))
const typed = async () => (await claude()).input()

beforeEach(async () => {
  agents = createAgentHome()
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  for (const name of ['YELTO_DATA_DIR', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR', 'CLAUDECODE']) vi.stubEnv(name, undefined)
  ;({ terminals, harness } = createTestHarness(testSettings({ shell: '/bin/bash' })))
  terminals.stages.push(harness.stages.attach)
  const { sendText, typeText } = terminals
  written = { text: 0, enter: 0 }
  vi.spyOn(terminals, 'typeText').mockImplementation((paneId, text) => {
    written.text = Date.now()
    return typeText(paneId, text)
  })
  vi.spyOn(terminals, 'sendText').mockImplementation((paneId, text, enter) => {
    written.enter = Date.now()
    return sendText(paneId, text, enter)
  })
  screen = () => terminals.mirror.screen(PANE)
  terminals.requests['pty:spawn']({ paneId: PANE, workspaceId: 'w1', cwd: agents.project, agent: 'claude' })
  await settled(() => expect(terminals.has(PANE)).toBe(true))
})
afterEach(async () => {
  await terminals.shutdown()
  // The next pane has the same id.
  await settled(() => expect(terminals.has(PANE)).toBe(false))
  vi.unstubAllEnvs()
  agents.remove()
})

test('a prompt of five lines comes as one paste, and one Enter later', async () => {
  const prompt = 'раз\nдва\nтри\nчетыре\nпять'
  expect(await submit(prompt)).toEqual({ ok: true })
  await settled(async () =>
    expect((await typed()).map(({ data }) => data).join('')).toBe(`\x1b[200~${prompt}\x1b[201~\r`),
  )
  expect(written.enter - written.text).toBeGreaterThanOrEqual(440) // timers have a clock of their own
})

test('a draft of the human stays as it is', async () => {
  await harness.prompts.waitForReady(PANE)
  terminals.requests['pty:input']({ paneId: PANE, data: 'мой чер', binary: false })
  await settled(() => expect(screen()).toContain('❯ мой чер'))
  expect(await submit('задача')).toMatchObject({ reason: expect.stringMatching(/^в строке ввода терминала текст/) })
  expect((await typed()).map(({ data }) => data).join('')).toBe('мой чер')
})

test('after the agent has ended its shell gets no prompt to run', async () => {
  expect(await submit('выйди 0')).toEqual({ ok: true })
  await settled(() => expect(terminals.getBuffer(PANE)).toMatch(/\$ $/))
  const before = terminals.getBuffer(PANE)
  expect(await harness.prompts.submit(PANE, 'touch ran', { skipWait: true })).toEqual({
    ok: false,
    reason: 'программа агента в терминале завершилась — задачу не печатаю',
  })
  expect(terminals.getBuffer(PANE)).toBe(before)
})

test('a turn that lost its connection goes on by itself', async () => {
  expect(await submit('упади 1')).toEqual({ ok: true })
  await settled(() => expect(terminals.getBuffer(PANE)).toMatch(/API Error/))
  const failedAt = Date.now()
  const failure = { error: 'unknown', lastAssistantMessage: 'Unable to connect to API (ECONNREFUSED)' }
  harness.hooks.claude({ paneId: PANE, event: 'StopFailure', firedAt: failedAt, ...failure })
  // Who only looks what has happened lets it go on.
  terminals.requests['pty:input']({ paneId: PANE, data: '\x1b[5~', binary: false })
  expect(harness.willContinue(PANE)).toBe(true)
  await settled(async () => expect((await typed()).map(({ data }) => data).join('')).toMatch(/Продолжай\x1b\[201~\r$/))
  expect((await typed()).at(-1)!.at - failedAt).toBeGreaterThanOrEqual(1900)
})

test.each([
  ['what he types comes behind its Enter', ' сам', { ok: true }, 'Продолжай\x1b\\[201~\r сам'],
  ['no Enter follows his Ctrl+C', '\x03', { ok: false, reason: 'остановлено' }, 'Продолжай\x1b\\[201~\x03'],
])('a human who presses keys while the continue is typed: %s', async (_what, data, answer, all) => {
  expect(await submit('упади 1')).toEqual({ ok: true })
  await settled(() => expect(terminals.getBuffer(PANE)).toMatch(/API Error/))
  const { typeText: send } = terminals
  vi.spyOn(terminals, 'typeText').mockImplementationOnce((...sent) => {
    const taken = send(...sent)
    terminals.requests['pty:input']({ paneId: PANE, data, binary: false })
    return taken
  })
  const submitted = vi.spyOn(harness.prompts, 'submit')
  const failure = { error: 'unknown', lastAssistantMessage: 'Unable to connect to API (ECONNREFUSED)' }
  harness.hooks.claude({ paneId: PANE, event: 'StopFailure', firedAt: Date.now(), ...failure })
  await settled(() => expect(submitted).toHaveResolvedWith(answer))
  await settled(async () => expect((await typed()).map(({ data }) => data).join('')).toMatch(new RegExp(`${all}$`)))
})
