import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import type { PaneHands } from '#main/programs/pane-hands'
import type { SpawnOptions } from '#main/programs/terminals'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createLostTranscriptNote } from './lost-transcript.ts'
import { TurnContinuation } from './turn-continuation.ts'

const SESSION = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'
const PROMPT = ['─'.repeat(20), '❯ ', '─'.repeat(20)]
const pane: SpawnOptions = { paneId: 'p', workspaceId: 'w', cwd: '/', agent: 'claude', agentSessionId: SESSION }

let pending: Map<string, string>
let alive: Set<string>
let typed: string[]
let raised: string[]
let onRaise: () => void
let refusal: Awaited<ReturnType<PaneHands['raise']>> | undefined
let blocked: string
let isWorking: boolean
let hasDraft: boolean
let userProgram: string | undefined
let notes: string[]
let screen: () => string[]
let isAsked: boolean
let continuation: TurnContinuation

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => {})
  pending = new Map([['p', 'claude']])
  alive = new Set(['p'])
  typed = []
  raised = []
  onRaise = () => {}
  refusal = undefined
  blocked = ''
  isWorking = false
  hasDraft = false
  userProgram = ''
  notes = []
  screen = () => PROMPT
  isAsked = false
  continuation = new TurnContinuation({
    turns: {
      isPending: (paneId, agent) => pending.get(paneId) === agent,
      hasAsked: () => false,
      settle: (paneId) => void pending.delete(paneId),
      accept: (paneIds) => [...paneIds],
      drop: (paneId) => void pending.delete(paneId),
      interrupted: (paneId) => void pending.set(paneId, 'claude'),
      pendingIds: () => [...pending.keys()],
    },
    paneHands: {
      expect: () => () => {},
      async change(_command, { paneId }) {
        raised.push(`${paneId} anew`)
        if (refusal) {
          alive.delete(paneId)
          return false
        }
        continuation.resume(pane, false)
        return true
      },
      async submit(_paneId, text) {
        typed.push(text)
        return blocked ? { ok: false, reason: blocked } : { ok: true }
      },
      async raise(paneId) {
        raised.push(paneId)
        onRaise()
        return refusal ?? { ok: true }
      },
    },
    terminals: { has: (paneId) => alive.has(paneId), notePane: (_paneId, note) => notes.push(note) },
    screen: () => screen(),
    isWatched: (paneId) => paneId === 'watched',
    isWorking: () => isWorking,
    showsWork: () => false,
    hasDraft: () => hasDraft,
    userProgram: async () => userProgram,
    asksHuman: () => isAsked,
    clock: systemClock,
  })
})
afterEach(() => void vi.useRealTimers())

const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test.each([
  { name: 'goes on', options: {}, continues: true },
  { name: 'goes on though a sign beside what was cut off still turns', options: {}, turns: true, continues: true },
  { name: 'whose conversation is lost does not', options: {}, lost: true, continues: false },
  { name: 'of another program does not', options: { agent: 'codex' }, continues: false },
  { name: 'without a session does not', options: { agentSessionId: undefined }, continues: false },
  { name: 'in which the human types does not', options: {}, humanTypes: true, continues: false },
])('an interrupted turn $name', async ({ options, lost = false, humanTypes = false, turns = false, continues }) => {
  if (turns) screen = () => [`${['⠙', '⠹'][Math.floor(Date.now() / 250) % 2]} ls`, ...PROMPT]
  continuation.resume({ ...pane, ...options }, lost)
  expect(continuation.isRunning('p')).toBe(continues || humanTypes)
  await wait(1000)
  if (humanTypes) continuation.userInput('p')
  await wait(5000)
  expect(typed).toEqual(continues ? ['Продолжай'] : [])
  expect(continuation.isRunning('p')).toBe(false)
  expect(pending.size).toBe(0)
})

test('a turn that can not go on says why in its pane', async () => {
  blocked = 'в терминале открыт список'
  continuation.resume(pane, false)
  await wait(5000)
  expect(notes).toEqual(['Прерванная задача не продолжена: в терминале открыт список'])
})

test('a turn goes on once the human has answered what is asked before', async () => {
  isAsked = true
  screen = () => ['Enter passphrase for id_ed25519: ']
  continuation.resume(pane, false)
  await wait(300_000)
  continuation.userInput('p')
  isAsked = false
  screen = () => PROMPT
  await wait(5000)
  expect([typed, notes]).toEqual([['Продолжай'], []])
})

test('a program that never gets ready leaves its turn to the human', async () => {
  screen = () => ['Select login method']
  continuation.resume(pane, false)
  await wait(70_000)
  expect([typed, notes]).toEqual([[], [expect.stringContaining('не показала строку ввода')]])
})

test('accepted turns go on where they are, or raise their panes', async () => {
  pending.clear()
  continuation.resume(pane, false)
  pending.set('p', 'claude')
  expect(await continuation.resumeOfferedTurns(['p', 'watched', 'hidden'])).toBe(3)
  expect(raised).toEqual(['watched', 'hidden'])
  await wait(5000)
  expect(typed).toEqual(['Продолжай'])
  expect(await continuation.resumeOfferedTurns([])).toBe(0)

  vi.spyOn(console, 'error').mockImplementation(() => {})
  refusal = { ok: false, reason: 'Таймаут команды ensurePane' }
  expect(await continuation.resumeOfferedTurns(['watched', 'hidden'])).toBe(1)
})

test('an agent that has to start anew in the middle of its turn goes on by itself', async () => {
  pending.clear()
  expect(await continuation.restart('p')).toBe(true)
  await wait(5000)
  expect([raised, typed]).toEqual([['p anew'], ['Продолжай']])
})

test.each([
  ['has to start anew once more', () => continuation.keepTurn('p'), ['Продолжай']],
  ['ends by itself', () => {}, []],
])('an agent that %s before it could go on: the next one types %s', async (_how, before, expected) => {
  screen = () => []
  continuation.resume(pane, false)
  await wait(5000)
  before()
  continuation.forget('p')
  screen = () => PROMPT
  continuation.resume(pane, false)
  await wait(5000)
  expect([typed, pending.size]).toEqual([expected, 0])
})

test('an agent whose new start is refused in the middle of its turn goes on once it starts', async () => {
  pending.clear()
  refusal = { ok: false, reason: 'программа в терминале не запустилась' }
  expect(await continuation.restart('p')).toBe(false)
  alive.add('p')
  continuation.resume(pane, false)
  await wait(5000)
  expect(typed).toEqual(['Продолжай'])
})

test.each(['vim', undefined])(
  'a new start leaves alone what the user does, or may do, in the shell that an agent has left: %s',
  async (program) => {
    userProgram = program
    expect(await continuation.restart('p')).toBe(false)
    await wait(5000)
    expect([raised, typed, pending.size]).toEqual([[], [], 0])
  },
)

test('an accepted turn whose conversation is lost does not count, whoever starts its pane', async () => {
  pending.clear()
  continuation.resume(pane, true)
  expect(await continuation.resumeOfferedTurns(['p'])).toBe(0)
  continuation.forget('p')
  alive.clear()
  onRaise = () => continuation.resume(pane, true)
  expect(await continuation.resumeOfferedTurns(['p'])).toBe(0)
  await wait(5000)
  expect([raised, typed]).toEqual([['p'], []])
})

test('an accepted turn goes on in a new program where the human has begun a line', async () => {
  pending.clear()
  continuation.resume(pane, false)
  pending.set('p', 'claude')
  hasDraft = true
  expect(await continuation.resumeOfferedTurns(['p'])).toBe(1)
  await wait(5000)
  expect([raised, typed]).toEqual([['p anew'], ['Продолжай']])
})

test.each([
  ['the shell that the agent has left', pane, 'vim'],
  ['a terminal in which he had started it by hand', { ...pane, agent: 'shell', agentSessionId: undefined }, ''],
])('an accepted turn ends nothing that the user does in %s', async (_where, started, program) => {
  pending.clear()
  continuation.resume(started, false)
  pending.set('p', 'claude')
  hasDraft = true
  userProgram = program
  expect(await continuation.resumeOfferedTurns(['p'])).toBe(0)
  await wait(5000)
  expect([raised, typed, pending.size]).toEqual([[], [], 0])
})

test('an accepted turn whose window starts its pane meanwhile goes on once, and counts', async () => {
  alive.clear()
  onRaise = () => {
    alive.add('p')
    continuation.resume(pane, false)
  }
  expect(await continuation.resumeOfferedTurns(['hidden', 'p'])).toBe(2)
  await wait(5000)
  expect([raised, typed]).toEqual([['hidden'], ['Продолжай']])
})

test('an accepted turn gives way to what the user has its agent do while another pane is raised', async () => {
  pending.clear()
  continuation.resume(pane, false)
  pending.set('p', 'claude')
  onRaise = () => {
    isWorking = true
  }
  expect(await continuation.resumeOfferedTurns(['hidden', 'p'])).toBe(2)
  await wait(5000)
  expect([typed, pending.size]).toEqual([[], 0])
})

test.each([
  { reason: 'Таймаут команды ensurePane', tries: 3 },
  { reason: 'терминал уже закрыт', closed: true as const, tries: 1 },
])('a hidden pane that does not rise is tried $tries times: $reason', async ({ tries, ...failure }) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  pending.set('hidden', 'claude')
  refusal = { ok: false, ...failure }
  void continuation.resumeHiddenTurns()
  await wait(60_000)
  expect(raised).toEqual(Array(tries).fill('hidden'))
  expect(pending.size).toBe(0)
})

test('a conversation that Claude Code never saved is named in its pane', () => {
  const home = mkdtempSync(join(tmpdir(), 'claude-'))
  const noteOf = createLostTranscriptNote(() => false)
  const resumed = { ...pane, resume: true }
  expect(noteOf(resumed, home)).toBeUndefined()
  mkdirSync(join(home, 'file-history', SESSION), { recursive: true })
  expect(noteOf(resumed, home)).toMatch(/^⚠ История беседы 7f0c2c6e не найдена на диске/)
  expect(noteOf(pane, home)).toBeUndefined()
  expect(noteOf(resumed, home, { transcript: false, traces: true })).toBeDefined()
  expect(noteOf(resumed, home, { transcript: true, traces: true })).toBeUndefined()
  expect(noteOf({ ...resumed, agentSessionId: 'x' }, home)).toBeUndefined()
  removeFolder(home)
})
