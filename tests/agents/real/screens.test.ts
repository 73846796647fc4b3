// What the real programs show in each state, in panes of four widths. The recordings are held against the readers of
// screens by an ordinary unit test; here the status of the panes themselves is looked at.

import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SpawnOptions } from '#main/programs/terminals'
import type { AgentStatus } from '#shared/programs/harness'
import { type RealPanes, startPanes } from './panes.ts'
import { configure, OPENCODE } from './turns.ts'

const RECORDINGS = resolve('src/main/programs/harness/screens/recordings')
const WIDTHS = [24, 40, 64, 120]
const ROWS = 28
/** Long enough to draw a state, also on a busy machine. */
const DRAWN_MS = 3000

/** Eleven states of four panes, on a busy machine. */
const TEST_MS = 600_000
const ANSWER = 'Скидка считается один раз'
const QUESTION = 'Считать дважды?'
/** What an answer or a question says, by state. */
const WORDS: Readonly<Record<string, string>> = { asking: 'touch made', questioning: QUESTION, wondering: QUESTION }
/** On a busy machine the first start of a program takes longer than a pane waits. */
const START_TRIES = 4

interface State {
  name: string
  /** what the user types */
  prompt?: string
  status: AgentStatus | undefined
  /** The state lasts until the user stops the program. */
  stays?: true
  /** what the user types before and after it */
  around?: readonly [string[], string[]]
  only?: 'codex'
}

const ESC = '\x1b'
const CLEAR_LINE = '\x15'
const SHIFT_TAB = '\x1b[Z'

const STATES: readonly State[] = [
  { name: 'opened', status: undefined },
  { name: 'answered', prompt: `ответь ${ANSWER}`, status: 'idle' },
  { name: 'working', prompt: 'думай 60', status: 'working', stays: true },
  { name: 'thinking', prompt: 'размышляй вслух', status: 'working', stays: true },
  { name: 'writing', prompt: 'пиши ответ', status: 'working', stays: true },
  { name: 'asking', prompt: 'спроси touch made', status: 'waiting', stays: true },
  { name: 'questioning', prompt: `уточни ${QUESTION}`, status: 'waiting', stays: true },
  // Codex works on beside such a question; only while it plans it waits.
  { name: 'wondering', prompt: `уточни ${QUESTION}; думай 60`, status: 'waiting', stays: true, only: 'codex' },
  { name: 'retrying', prompt: 'упади 1', status: 'working', stays: true },
  { name: 'refused', prompt: 'откажи 1', status: 'waiting' },
  { name: 'limited', prompt: 'лимит 1', status: 'waiting' },
  { name: 'compacting', prompt: '/compact', status: 'working', stays: true },
  { name: 'ended', prompt: '/exit', status: 'idle' },
]
/** OpenCode 1.x tries again until the limit is reset. */
const LIMITED_OPENCODE1: State = { name: 'limited', prompt: 'лимит 1', status: 'waiting', stays: true }
const PLANNING: State['around'] = [['/plan', '\r'], [SHIFT_TAB]]
/** States after commands that ask the model nothing more. */
const COMMANDS = ['compacting', 'ended']

let panes: RealPanes
beforeEach(async () => {
  panes = await startPanes()
  configure(panes)
  vi.stubEnv('CLAUDE_CODE_MAX_RETRIES', '8')
  // The recordings must not name the folder of this checkout.
  symlinkSync(OPENCODE[2], join(panes.home, 'opencode2'))
  const codexConfig = join(panes.home, '.codex/config.toml')
  // In a sandbox it asks before it leaves that.
  writeFileSync(codexConfig, readFileSync(codexConfig, 'utf8').replace(/^sandbox_mode.*\n/m, ''))
  panes.write(
    '.config/opencode/opencode.json',
    JSON.stringify({
      autoupdate: false,
      model: 'local/first',
      permission: { bash: 'ask' },
      provider: {
        local: {
          npm: '@ai-sdk/openai-compatible',
          options: { baseURL: panes.model.url, apiKey: 'none' },
          models: { first: {} },
        },
      },
    }),
  )
})
afterEach(() => panes.close())

const paneOf = (width: number) => `w${width}`

test.each<[string, Partial<SpawnOptions>]>([
  ['claude', { agent: 'claude', permissionMode: 'default' }],
  ['codex', { agent: 'codex', permissionMode: 'default' }],
  ['opencode1', { agent: 'custom', engineId: 'opencode', customCommand: 'opencode' }],
  ['opencode2', { agent: 'custom', engineId: 'opencode', customCommand: '~/opencode2' }],
])(
  '%s tells its status at every width',
  async (program, options) => {
    const { terminals, harness, model } = panes
    const requests = { ...terminals.requests, ...harness.requests }
    async function press(data: string) {
      for (const width of WIDTHS) requests['pty:input']({ paneId: paneOf(width), data, binary: false })
      await sleep(400)
    }
    const recorded: string[] = []
    const wrong: string[] = []

    async function record({ name, status }: State) {
      for (const width of WIDTHS) {
        const rows = terminals.mirror.rows(paneOf(width)) ?? []
        const end = rows.findLastIndex((row) => row !== '') + 1
        // The home folder has another name each time.
        recorded.push(
          `== ${name} ${width}`,
          ...rows.slice(0, end).map((row) => row.replaceAll(panes.home.slice(-6), 'aaaaaa')),
        )
        const told = harness.statusOf(paneOf(width))
        if (told !== status) wrong.push(`${name} at ${width}: ${told} in place of ${status}`)
        const text = await requests['pane:lastResponse'](paneOf(width))
        if (name === 'answered' ? text !== ANSWER : !text.includes(WORDS[name] ?? '')) {
          wrong.push(`${name} at ${width}: "${text}"`)
        }
      }
    }

    async function bringInto({ name, prompt = '', status, stays, around }: State) {
      for (const keys of around?.[0] ?? []) await press(keys)
      const before = model.requests.length
      if (name === 'compacting') model.delays.answer = 60_000
      await press(prompt)
      await press('\r')
      if (!COMMANDS.includes(name)) await panes.until(() => model.requests.length >= before + WIDTHS.length)
      await sleep(DRAWN_MS)
      const isTold = () => WIDTHS.every((width) => harness.statusOf(paneOf(width)) === status)
      await vi.waitUntil(isTold, { timeout: 10_000 }).catch(() => {}) // `record` says what is wrong
      // A program may tell of the end of its turn before it draws that.
      if (!stays && name !== 'ended') for (const width of WIDTHS) await requests['pane:awaitReady'](paneOf(width))
    }

    async function stop({ around }: State) {
      await press(ESC)
      if (program.startsWith('opencode')) await press(ESC)
      await sleep(1000)
      // A prompt that was stopped at once returns to the box.
      await press(CLEAR_LINE)
      for (const keys of around?.[1] ?? []) await press(keys)
    }

    for (const { run } of harness.start) await run() // installs the hooks of Claude Code
    // One pane after the other: at its first start a program prepares its store.
    for (const width of WIDTHS) {
      const paneId = paneOf(width)
      const pane = { paneId, workspaceId: 'w1', agent: 'shell', cwd: panes.project, cols: width, rows: ROWS }
      requests['pty:spawn']({ ...pane, ...options, ...(program === 'claude' && { agentSessionId: randomUUID() }) })
      let isReady = false
      for (let tries = 0; tries < START_TRIES && !isReady; tries++) isReady = await requests['pane:awaitReady'](paneId)
      expect(isReady, terminals.mirror.screen(paneId)).toBe(true)
    }
    await sleep(DRAWN_MS)
    for (const each of STATES.filter(({ only = program }) => only === program)) {
      const limited = program === 'opencode1' && each.name === 'limited'
      const planned = program === 'codex' && each.name === 'questioning'
      const state = limited ? LIMITED_OPENCODE1 : planned ? { ...each, around: PLANNING } : each
      if (state.prompt) await bringInto(state)
      await record(state)
      if (state.stays) await stop(state)
    }
    for (const width of WIDTHS) requests['pty:kill']({ paneId: paneOf(width) })
    await vi.waitUntil(() => !WIDTHS.some((width) => requests['pty:has'](paneOf(width))), { timeout: 15_000 })
    expect(wrong).toEqual([])
    mkdirSync(RECORDINGS, { recursive: true })
    writeFileSync(join(RECORDINGS, `${program}.txt`), `${recorded.join('\n')}\n`)
  },
  TEST_MS,
)
