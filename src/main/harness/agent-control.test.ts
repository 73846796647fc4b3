// Prompts on their way into a real terminal, where a stand-in for Claude Code runs under a login shell.
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTerminals, PtyManager } from '#main/terminals'
import { normalizeSettings } from '#shared/settings'
import { type AgentHome, createAgentHome } from '../../../tests/agents/home.ts'
import { type AgentControl, createAgentControl } from './agent-control.ts'
import { setPaneHarness } from './pane-harness.ts'
import { createBuildSpawnSpec } from './spawn-spec.ts'

// programs start slowly when many tests run at once
vi.setConfig({ testTimeout: 60_000 })

/** No other test may have it: the end of a pane takes along every process that carries its id. */
const PANE = `controlled-${process.pid}`

let agents: AgentHome
let backend: PtyManager
let control: AgentControl
let screen: () => string
/** when a text or an Enter was last written; the program may read either late */
const written = { text: 0, enter: 0 }
const notes: string[] = []

const settled = <T>(read: () => T) => vi.waitFor(read, { timeout: 15_000, interval: 50 })
function sendText(paneId: string, text: string, enter: boolean) {
  written[enter ? 'enter' : 'text'] = Date.now()
  return backend.sendText(paneId, text, enter)
}
const submit = (text: string) => control.prompts.submitPrompt(PANE, text, sendText, { guardInput: true })
const claude = () => settled(() => agents.runs('claude')[0] ?? expect.fail('claude has not started'))
const typed = async () => (await claude()).input()

beforeEach(async () => {
  agents = createAgentHome()
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  for (const name of ['YELTO_DATA_DIR', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR', 'CLAUDECODE']) vi.stubEnv(name, undefined)
  const settings = normalizeSettings({ shell: '/bin/bash' })
  const terminals = createTerminals({ pages: { broadcast() {} }, backend: () => backend })
  screen = () => terminals.mirror.screen(PANE)
  backend = new PtyManager({
    emit: terminals.emitPty,
    getSettings: () => settings,
    buildSpawnSpec: createBuildSpawnSpec(),
  })
  control = createAgentControl({
    backend: () => backend,
    rows: (paneId) => (terminals.mirror.has(paneId) ? terminals.mirror.screen(paneId).split('\n') : undefined),
    settings: () => settings,
    notePane: (_paneId, text) => notes.push(text),
    linkedProvider: () => undefined,
    online: async () => true,
    onRouter: () => false,
    broadcast() {},
  })
  const pane = { paneId: PANE, workspaceId: 'w1', cwd: agents.project, agent: 'claude' }
  setPaneHarness(PANE, pane)
  terminals.mirror.resize(PANE, 80, 24)
  backend.spawn(pane, { env: {}, settingsEnv: {}, extensionConfigOverrides: [] })
})
afterEach(async () => {
  await backend.shutdown()
  vi.unstubAllEnvs()
  agents.remove()
})

test('a prompt of five lines comes as one paste, and one Enter later', async () => {
  const prompt = 'раз\nдва\nтри\nчетыре\nпять'
  expect(await submit(prompt)).toBe(true)
  await settled(async () =>
    expect((await typed()).map(({ data }) => data).join('')).toBe(`\x1b[200~${prompt}\x1b[201~\r`),
  )
  expect(written.enter - written.text).toBeGreaterThanOrEqual(440) // timers have a clock of their own
})

test('a draft of the human stays as it is', async () => {
  await control.prompts.waitForReady(PANE)
  backend.write(PANE, 'мой чер')
  await settled(() => expect(screen()).toContain('❯ мой чер'))
  expect(await submit('задача')).toBe(false)
  expect(control.prompts.takeSubmitRefusal(PANE)).toMatch(/^в строке ввода терминала текст человека/)
  expect((await typed()).map(({ data }) => data).join('')).toBe('мой чер')
})

test('after the agent has ended its shell gets no prompt to run', async () => {
  expect(await submit('выйди 0')).toBe(true)
  await settled(() => expect(backend.getBuffer(PANE)).toMatch(/\$ $/))
  const before = backend.getBuffer(PANE)
  expect(await control.prompts.submitPrompt(PANE, 'touch ran', sendText, { skipWait: true })).toBe(false)
  expect(control.prompts.takeSubmitRefusal(PANE)).toBe('программа агента в терминале завершилась — задачу не печатаю')
  expect(backend.getBuffer(PANE)).toBe(before)
})

test('a turn that lost its connection goes on by itself', async () => {
  expect(await submit('упади 1')).toBe(true)
  await settled(() => expect(backend.getBuffer(PANE)).toMatch(/API Error/))
  const failedAt = Date.now()
  expect(control.autoContinue.failure(PANE, 'Unable to connect to API (ECONNREFUSED)')).toBe(true)
  await settled(async () => expect((await typed()).map(({ data }) => data).join('')).toMatch(/Продолжай\r$/))
  expect((await typed()).at(-1)!.at - failedAt).toBeGreaterThanOrEqual(1900)
})
