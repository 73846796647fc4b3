import { beforeEach, expect, test, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import type { AgentStatus } from '#shared/programs/harness'
import { createCodexIntake } from './codex-intake.ts'
import { AgentStatuses } from './statuses.ts'

let now: number
let asks: boolean
const heard: AgentStatus[] = []
const started = vi.fn()
const ended = vi.fn()
const readTurns = vi.fn()
const failed = vi.fn()
let codex: ReturnType<typeof createCodexIntake>

beforeEach(() => {
  now = 0
  asks = false
  heard.length = 0
  vi.resetAllMocks()
  const statuses = new AgentStatuses(() => now)
  codex = createCodexIntake({
    clock: { ...systemClock, now: () => now },
    statuses,
    alive: () => true,
    asks: () => asks,
    sessionRef: () => '',
    bindSession: vi.fn(),
    readTurns,
    onStatus(paneId, status) {
      heard.push(status)
      statuses.handleCodexStatus(paneId, status)
    },
    onStarted: started,
    onCompletion: ended,
    onUnanswered: ended,
    onNetFailure: vi.fn(),
    onFailure: failed,
  })
})

const hook = (event: string) => codex.posted({ paneId: 'p', type: 'hook', event })

test('a turn that begins takes the place of one that was to be continued', () => {
  codex.turn('p', { kind: 'started', turnId: 't', at: 1 }, 's')
  expect([started.mock.calls, heard]).toEqual([[['p']], ['working']])
})

test('a session that is locked for the present account is told with the way out', () => {
  const error = { type: 'other', message: 'The encrypted content gAAA could not be verified.' }
  codex.turn('p', { kind: 'ended', turnId: 't', at: 1, answer: '', error }, 's')
  expect(failed).toHaveBeenCalledExactlyOnceWith(
    'p',
    expect.stringMatching(/закрыто для этого аккаунта.*Перезапустите/),
  )
})

test('a working line that Codex has not taken off yet does not undo what its hook said', () => {
  hook('Stop')
  now = 2000
  codex.shown('p', 'working')
  expect(heard).toEqual(['idle'])

  hook('UserPromptSubmit')
  codex.shown('p', 'working')
  hook('Stop')
  now = 8000
  codex.shown('p', 'working') // it goes on after all
  expect(heard).toEqual(['idle', 'working', 'working', 'idle', 'working'])

  hook('Stop')
  now = 1000 // the clock was set back
  codex.shown('p', 'working')
  expect(heard.at(-1)).toBe('working')
})

test('a question that Codex has yet to draw stays open when its file tells late that the turn began', () => {
  hook('UserPromptSubmit')
  now = 1200
  hook('PermissionRequest')
  codex.turn('p', { kind: 'started', turnId: 't1', at: 100 }, 's')
  expect(heard).toEqual(['working', 'waiting'])

  codex.turn('p', { kind: 'started', turnId: 't2', at: 1300 }, 's') // the next turn leaves it behind
  expect(heard.at(-1)).toBe('working')
})

test.each([
  ['drawn', 'ended', 'notified'],
  ['ended', 'drawn', 'notified'],
  ['ended', 'notified', 'drawn'],
  ['notified', 'ended', 'drawn'],
] as const)('a plan that waits for approval is no result, told in the order %s, %s, %s', (...order) => {
  const ids = { threadId: 's', turnId: 't' }
  const steps = {
    drawn() {
      asks = true
      codex.shown('p', 'waiting')
    },
    ended: () => codex.turn('p', { kind: 'ended', turnId: 't', at: 2, answer: 'Вот план.', isPlan: true }, 's'),
    notified: () => codex.posted({ paneId: 'p', type: 'agent-turn-complete', ...ids, text: 'Вот план.' }),
  }
  codex.turn('p', { kind: 'started', turnId: 't', at: 1 }, 's')
  for (const step of order) steps[step]()
  // The turn is over: after a restart nobody may tell Codex to go on with it.
  expect(heard.slice(-2)).toEqual(['idle', 'waiting'])
  expect(ended).not.toHaveBeenCalled()

  asks = false
  codex.shown('p', 'idle') // the user goes on planning
  expect(heard.at(-1)).toBe('idle')
})

test('a plan is no result either when the next turn, which waited for its end, has begun before it is reported', () => {
  codex.turn('p', { kind: 'started', turnId: 't1', at: 1 }, 's')
  codex.turn('p', { kind: 'ended', turnId: 't1', at: 2, answer: 'Вот план.', isPlan: true }, 's')
  codex.turn('p', { kind: 'started', turnId: 't2', at: 3 }, 's')
  codex.posted({ paneId: 'p', type: 'agent-turn-complete', threadId: 's', turnId: 't1', text: 'Вот план.' })
  expect(heard.at(-1)).toBe('working')
  expect(ended).not.toHaveBeenCalled()
})

test('the end of a turn is read when Codex reports it, though its screen shows nothing new', () => {
  codex.turn('p', { kind: 'started', turnId: 't', at: 1 }, 's')
  readTurns.mockImplementation(() => codex.turn('p', { kind: 'ended', turnId: 't', at: 2, answer: '42' }, 's'))
  codex.posted({ paneId: 'p', type: 'agent-turn-complete', threadId: 's', turnId: 't', text: '42' })
  expect(ended).toHaveBeenCalledOnce()
  expect(heard.at(-1)).toBe('idle')
})
