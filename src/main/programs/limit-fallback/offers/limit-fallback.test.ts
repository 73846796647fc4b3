import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import type { PaneLink } from '#main/programs/conversations'
import type { AvailabilityStatus, LimitCandidateSpec, LimitFallbackOffer, LimitNotice } from '#shared/programs/limits'
import type { CalledOff } from '../waits/limit-waits.ts'
import { mergeLimit } from './limit.ts'
import { type FallbackPolicy, LimitFallbackService } from './limit-fallback.ts'
import { failureOf } from './outlook.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const START = Date.parse('2026-03-05T12:00:00Z')

const CLAUDE_2: LimitCandidateSpec = {
  provider: 'claude',
  accountId: 'second',
  kind: 'account',
  label: 'Claude · Второй',
}
const CODEX: LimitCandidateSpec = { provider: 'codex', kind: 'provider', label: 'Codex · основной' }
const LINE = "  ⎿  You've hit your session limit · resets 3pm (UTC)"
const screen = (...rows: string[]) => ['❯ привет', ...rows, '❯ '].join('\n')

let pane: PaneLink | undefined
let policy: FallbackPolicy
let found: LimitCandidateSpec[]
/** by the label of the candidate */
let states: Record<string, AvailabilityStatus | Error>
let checks: string[]
let waitAt: number | undefined
let off: CalledOff | undefined
let draft: boolean
let computing: () => string | undefined
let restarted: boolean
let retryAt: number | undefined
let moves: string[]
let handoff: () => Promise<unknown>
let notified: number
/** The conversation's file says that its last limit was reset. */
let over: boolean
let service: LimitFallbackService

beforeEach(() => {
  vi.useFakeTimers({ now: START })
  pane = { paneId: 'p', provider: 'claude', sessionId: 's', conversationId: 'c', cwd: '/w', spawnAt: 1 }
  policy = { mode: 'ask', waitThresholdMs: 20 * MINUTE, autoResumeAfterReset: true }
  found = [CLAUDE_2, CODEX]
  states = { [CLAUDE_2.label]: 'available', [CODEX.label]: 'available' }
  checks = []
  waitAt = undefined
  off = undefined
  draft = false
  computing = () => undefined
  restarted = true
  retryAt = undefined
  moves = []
  handoff = async () => undefined
  notified = 0
  over = false
  service = new LimitFallbackService({
    clock: systemClock,
    policy: () => policy,
    pane: () => pane,
    isOver: async () => over,
    candidates: () => found,
    async check({ label, provider }) {
      checks.push(label)
      const status = states[label]
      if (status === undefined || status instanceof Error) throw status
      return { provider, status, message: `${label}: ${status}`, checkedAt: Date.now(), limits: [], retryAt }
    },
    async handoff(_paneId, { label }) {
      moves.push(label)
      await handoff()
      const result = { ok: true, conversationId: 'c', messages: 1, warnings: [] }
      return { ok: true, restarted, handoff: result }
    },
    hasDraft: () => draft,
    computing: async () => computing(),
    arm: ({ provider }, { resetsAt }) => {
      if (provider !== 'opencode') waitAt = resetsAt + 3 * MINUTE
      return waitAt
    },
    stopOwnWait: () => undefined,
    disarm: () => {
      waitAt = undefined
    },
    armed: () => (waitAt === undefined ? undefined : { fireAt: waitAt, resetsAt: waitAt - 3 * MINUTE }),
    callOff: (limit) => {
      off = limit
    },
    calledOff: () => off,
    changed: () => {},
    notify: () => notified++,
    stranded: () => moves.push('осталась в старой программе'),
    failed: ({ error = '' }) => moves.push(error),
  })
})
afterEach(() => void vi.useRealTimers())

const offer = (): LimitFallbackOffer | undefined => service.list()[0]
const shown = () => offer() ?? expect.fail('There is no offer')
const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
async function look(...rows: string[]) {
  service.observe('p', screen(...(rows.length > 0 ? rows : [LINE])))
  await settle()
}
async function report(notice: Partial<LimitNotice> = {}) {
  service.report('p', { kind: 'session', source: 'hook', key: 'u1', resetsAt: START + 3 * HOUR, ...notice })
  await settle()
}

const soon = { resetsAt: START + 15 * MINUTE }
const unverified = { [CLAUDE_2.label]: 'available-unverified' } as const
const spent = { [CLAUDE_2.label]: 'exhausted', [CODEX.label]: 'exhausted' } as const

test.each<[string, { notice?: Partial<LimitNotice>; states?: typeof states }, object, object]>([
  ['a reset soon', { notice: soon }, { choice: 'wait', waits: true }, { choice: 'wait', waits: true }],
  ['a second account', {}, { choice: 'claude:second' }, { choice: 'claude:second', moves: true }],
  [
    'an account that cannot be verified',
    { states: unverified },
    { choice: 'claude:second' },
    { choice: 'codex:default', moves: true },
  ],
  [
    'only an account that cannot be verified',
    { states: { ...unverified, [CODEX.label]: 'exhausted' } },
    { choice: 'claude:second' },
    { choice: 'claude:second', waits: true },
  ],
  [
    'only credits elsewhere',
    { states: { ...spent, [CODEX.label]: 'available-paid' } },
    { choice: 'codex:default' },
    { choice: 'codex:default', waits: true },
  ],
  ['nothing elsewhere', { states: spent }, { choice: 'wait', waits: true }, { choice: 'wait', waits: true }],
  ['nothing at all', { states: spent, notice: { resetsAt: undefined } }, { status: 'blocked' }, { status: 'blocked' }],
  ['text on the screen only', { notice: { ...soon, source: 'screen' } }, { choice: 'wait' }, { choice: 'wait' }],
])('with %s the user is asked, or it acts by itself', async (_, facts, asked, automatic) => {
  Object.assign(states, facts.states)
  const outcomes = []
  for (const mode of ['ask', 'auto'] as const) {
    policy.mode = mode
    service.forget('p')
    moves = []
    await report(facts.notice)
    const { choice, status } = shown()
    const waits = waitAt !== undefined
    expect(shown().waitAt).toBe(waitAt)
    await settle(16_000)
    outcomes.push({ choice, status, waits, moves: moves.length > 0 })
  }
  const plain = { choice: undefined, status: 'ready', waits: false, moves: false }
  expect(outcomes).toEqual([
    { ...plain, ...asked },
    { ...plain, ...automatic },
  ])
})

test('the countdown can be stopped, and does not begin again', async () => {
  policy.mode = 'auto'
  await report()
  expect(shown().autoAt).toBe(START + 15_000)
  service.cancelAuto('p', shown().id)
  await service.refresh('p', shown().id)
  await settle(HOUR)
  expect([shown().mode, shown().autoAt, moves]).toEqual(['ask', undefined, []])
})

test('nothing moves or waits by itself any more once that is switched off', async () => {
  policy.mode = 'auto'
  await report()
  policy.mode = 'off'
  service.policyChanged(true)
  await service.refresh('p', shown().id)
  await settle(HOUR)
  expect([shown().mode, shown().autoAt, shown().waitAt, moves]).toEqual(['ask', undefined, undefined, []])
})

test('a pane that stands at its limit follows changed settings, but not against what its user has chosen there', async () => {
  async function change(settings: Partial<FallbackPolicy>) {
    const { mode } = policy
    Object.assign(policy, settings)
    service.policyChanged(policy.mode !== mode)
    await settle(16_000)
  }
  policy.autoResumeAfterReset = false
  await report(soon)
  expect(waitAt).toBeUndefined()
  await change({ autoResumeAfterReset: true })
  expect(waitAt).toBeDefined()

  await report({ key: 'u2' })
  service.wait('p', shown().id)
  await change({ mode: 'auto' })
  expect([shown().mode, moves]).toEqual(['ask', []])

  await change({ mode: 'ask' })
  await report({ key: 'u3', resetsAt: START + 70 * HOUR })
  await change({ mode: 'auto' })
  expect(moves).toEqual([CLAUDE_2.label])
})

test('a conversation whose user writes in its pane waits for its reset in place of moving, and he hears of it', async () => {
  policy.mode = 'auto'
  await report()
  draft = true
  await settle(HOUR)
  expect([moves, shown().mode, shown().autoAt]).toEqual([[expect.stringContaining('неотправленный')], 'ask', undefined])
  expect([shown().waitAt, waitAt]).toEqual([START + 3 * HOUR + 3 * MINUTE, START + 3 * HOUR + 3 * MINUTE])

  draft = false
  service.policyChanged(false)
  await settle(MINUTE)
  expect([moves.length, shown().mode]).toEqual([1, 'ask'])
})

test('a conversation moves by itself only once the training has ended that its agent has left running', async () => {
  policy.mode = 'auto'
  computing = () => 'python'
  await report()
  await settle(HOUR)
  expect(moves).toEqual([expect.stringContaining('ещё выполняется python')])
  expect(shown().waitAt).toBe(START + 3 * HOUR + 3 * MINUTE)

  computing = () => undefined
  await settle(3 * MINUTE)
  expect([moves.slice(1), waitAt]).toEqual([[CLAUDE_2.label], undefined])
})

test('who reads that the conversation moves after the training is not asked to decide, though no reset is known', async () => {
  policy.mode = 'auto'
  computing = () => 'python'
  await report({ resetsAt: undefined })
  await settle(16_000)
  expect(failureOf(shown())).toMatch(/python, и переход это оборвёт\. Когда закончится, перейду сам\.$/)
})

test('a move that is called off at the last moment does not happen', async () => {
  policy.mode = 'auto'
  computing = () => void service.cancelAuto('p', shown().id)
  await report()
  await settle(MINUTE)
  expect([moves, shown().mode]).toEqual([[], 'ask'])
})

test.each<[string, AvailabilityStatus, number | undefined]>([
  ['its limit was reset', 'exhausted', START + HOUR],
  ['it can be checked', 'unknown', undefined],
  ['its figures are no longer those from before the reset', 'exhausted', undefined],
])('a conversation that waits moves by itself to another place as soon as %s', async (_, status, at) => {
  policy.mode = 'auto'
  retryAt = at
  Object.assign(states, { ...spent, [CODEX.label]: status })
  await report({ resetsAt: START + 70 * HOUR })
  expect([shown().choice, moves]).toEqual(['wait', []])
  states[CODEX.label] = 'available'
  await settle(HOUR + 2 * MINUTE)
  expect(moves).toEqual([CODEX.label])
})

test('who was moved by itself and could not be started anew hears of it', async () => {
  policy.mode = 'auto'
  restarted = false
  await report()
  await settle(16_000)
  expect(moves).toEqual([CLAUDE_2.label, 'осталась в старой программе'])
})

test('a conversation that could not move waits for its reset, and the user hears of it', async () => {
  policy.mode = 'auto'
  handoff = async () => {
    throw new Error('Диск переполнен')
  }
  await report()
  await settle(16_000)
  expect([moves, shown().waitAt]).toEqual([[CLAUDE_2.label, 'Диск переполнен'], START + 3 * HOUR + 3 * MINUTE])

  // He who tries it himself keeps the wait that there was, and gets none that he has called off.
  await service.continue('p', shown().id)
  expect([shown().waitAt, waitAt]).toEqual([START + 3 * HOUR + 3 * MINUTE, START + 3 * HOUR + 3 * MINUTE])
  service.cancelWait('p', shown().id)
  await service.continue('p', shown().id)
  expect([shown().waitAt, waitAt]).toEqual([undefined, undefined])
})

test('who has gone on in the pane during the move is not called to decide', async () => {
  policy.mode = 'auto'
  handoff = async () => {
    service.resumed('p')
    throw new Error('Агент снова работает')
  }
  await report()
  await settle(16_000)
  expect([moves, waitAt]).toEqual([[CLAUDE_2.label], undefined])
})

test('a wait of the last run goes on, though the conversation could move now', async () => {
  policy.mode = 'auto'
  waitAt = START + 3 * HOUR + 3 * MINUTE
  await report({ resetsAt: START + 3 * HOUR + 52_000 })
  await settle(HOUR)
  expect([shown().waitAt, moves]).toEqual([waitAt, []])
  // Another limit is another matter.
  await report({ key: 'u2', resetsAt: START + 70 * HOUR })
  await settle(16_000)
  expect(moves).toEqual([CLAUDE_2.label])
})

test('one limit makes one offer, which learns from every notice of it', async () => {
  await look()
  expect(shown().limit).toMatchObject({ source: 'screen', kind: 'session', resetsAt: START + 3 * HOUR })
  const { id } = shown()
  await report({ resetsAt: undefined, kind: 'unknown' })
  expect(shown()).toMatchObject({ id, limit: { source: 'hook', kind: 'session', resetsAt: START + 3 * HOUR } })

  service.dismiss('p', id)
  await report()
  service.observe('p', screen(LINE))
  expect(offer()).toBeUndefined()
  await report({ key: 'u2' })
  expect([shown().id === id, notified]).toEqual([false, 2])
})

test('after the user went on, the notice that still stands there is no new limit', async () => {
  await report()
  service.resumed('p')
  service.observe('p', screen(LINE))
  await report()
  expect(offer()).toBeUndefined()
  service.observe('p', screen('● Готово'))
  await look()
  expect(offer()).toBeDefined()
})

test('a notice that was only drawn anew is no new limit, one that comes back later is', async () => {
  await look()
  const { id } = shown()
  for (const [gone, same] of [
    [10_000, true],
    [40_000, false],
  ] as const) {
    service.observe('p', screen(''))
    await settle(gone)
    await look()
    expect(shown().id === id).toBe(same)
  }
})

test('a conversation that is opened again at the limit of another day is at none, until it hits one', async () => {
  over = true
  await look()
  await look()
  expect([offer(), notified]).toEqual([undefined, 0])
  service.resumed('p')
  over = false
  await look()
  await report()
  expect([shown().limit.source, notified]).toEqual(['hook', 1])
})

test('what the program says of its limit need not wait for the look at the file', async () => {
  service.observe('p', screen(LINE))
  await report()
  await settle()
  expect(notified).toBe(1)
})

test('Claude Code that goes on by itself ends the offer, until it hits the limit again', async () => {
  const resumed = '∷ Usage limit reset · Continuing automatically'
  await report()
  for (let times = 0; times < 2; times++) await look(LINE, resumed)
  expect(offer()).toBeUndefined()
  for (let times = 0; times < 2; times++) await look(LINE, resumed, LINE.replace('3pm', '5pm'))
  expect(offer()).toBeDefined()
})

test.each<[string, () => unknown, keepsWait?: boolean]>([
  ['ended', () => service.forget('p')],
  // It has slept: a program that was ended otherwise tells of that.
  ['started anew', () => Object.assign(pane!, { spawnAt: 2 }), true],
  ['runs another session', () => Object.assign(pane!, { sessionId: 'other' })],
  ['is gone', () => (pane = undefined)],
])('an offer is void once its pane %s', async (_, change, keepsWait) => {
  await report(soon)
  const { id } = shown()
  const at = waitAt
  change()
  expect(await service.continue('p', id)).toMatchObject({ ok: false })
  expect([offer(), waitAt, moves]).toEqual([undefined, keepsWait ? at : undefined, []])
})

test('a pane that has slept is started anew for its wait, and keeps it', async () => {
  await report(soon)
  const at = waitAt
  pane = { ...pane!, spawnAt: 2 }
  service.observe('p', screen('● Готово'))
  expect([offer(), waitAt]).toEqual([undefined, at])
  expect(at).toBeDefined()
})

test('a session that becomes known later keeps the offer', async () => {
  pane!.sessionId = ''
  await report()
  const { id } = shown()
  pane = { ...pane!, sessionId: 'new', conversationId: 'of the session', spawnAt: 5 }
  await report({ source: 'rollout' })
  expect(shown().id).toBe(id)
})

test('the user can wait, and take that back for good', async () => {
  await report()
  const { id } = shown()
  expect(service.wait('p', id)).toEqual({ ok: true, at: START + 3 * HOUR + 3 * MINUTE })
  service.waitPostponed('p', START + 5 * HOUR)
  expect(shown().waitAt).toBe(START + 5 * HOUR)
  service.cancelWait('p', id)
  policy.waitThresholdMs = 4 * HOUR
  await service.refresh('p', id)
  expect([shown().choice, shown().waitAt, waitAt]).toEqual(['wait', undefined, undefined])
  expect(service.wait('p', 'another')).toMatchObject({ ok: false, error: 'Предложение уже закрыто.' })
})

test('who only closes the offer goes on after the reset as it has told him', async () => {
  await report(soon)
  service.dismiss('p', shown().id)
  await report(soon)
  expect([offer(), waitAt]).toEqual([undefined, soon.resetsAt + 3 * MINUTE])
})

test.each<[string, () => void, string[]]>([
  ['nothing happens by itself once the user has called the wait off', () => service.cancelWait('p', shown().id), []],
  ['who ends the wait in the program still has his conversation moved', () => service.declineWait('p'), [CODEX.label]],
])('%s', async (_, end, moved) => {
  policy.mode = 'auto'
  retryAt = START + HOUR
  Object.assign(states, spent)
  await report({ resetsAt: START + 70 * HOUR })
  expect(waitAt).toBeDefined()
  end()
  expect([shown().waitAt, waitAt]).toEqual([undefined, undefined])
  states[CODEX.label] = 'available'
  await settle(2 * HOUR)
  expect([waitAt, moves]).toEqual([undefined, moved])
})

test.each<[string, () => Promise<unknown>]>([
  ['was started anew', async () => service.forget('p')],
  [
    'had its notice off the screen for a while',
    async () => {
      await look('● Готово')
      await settle(MINUTE)
      await look()
    },
  ],
])('what the user has called off stays so once his pane %s, until the next limit', async (_, pass) => {
  policy.mode = 'auto'
  for (const end of ['cancelAuto', 'dismiss'] as const) {
    await report({ key: end })
    expect(shown().autoAt).toBeDefined()
    service[end]('p', shown().id)
    await pass()
    await report({ key: end })
    await settle(MINUTE)
    expect([shown().autoAt, moves]).toEqual([undefined, []])
  }

  await report({ key: 'u2', ...soon })
  expect(shown().waitAt).toBeDefined()
  service.cancelWait('p', shown().id)
  await pass()
  await report({ key: 'u2', ...soon })
  expect([shown().choice, waitAt]).toEqual(['wait', undefined])

  await report({ key: 'u3' })
  await settle(MINUTE)
  expect(moves).toEqual([CLAUDE_2.label])
})

test('a switch checks an old answer anew, runs once, and leaves the offer when it fails', async () => {
  await report()
  const { id } = shown()
  handoff = async () => {
    throw new Error('Нет сохранённого запроса для продолжения.')
  }
  const [first, second] = await Promise.all([service.continue('p', id, 'codex:default'), service.continue('p', id)])
  expect(first).toEqual({ ok: false, error: 'Нет сохранённого запроса для продолжения.' })
  expect(second).toEqual({ ok: false, error: 'Переключение уже выполняется.' })
  expect(shown()).toMatchObject({ status: 'blocked', mode: 'ask', error: 'Нет сохранённого запроса для продолжения.' })
  expect(checks).toHaveLength(2)

  await settle(3 * MINUTE)
  states[CODEX.label] = 'exhausted'
  expect(await service.continue('p', id, 'codex:default')).toEqual({ ok: false, error: 'Codex · основной: exhausted' })
  expect([moves.length, checks.length]).toEqual([1, 3])

  // Ending the pane's old program ends the offer too.
  handoff = async () => service.forget('p')
  expect(await service.continue('p', id)).toMatchObject({ ok: true, restarted: true })
  expect([offer(), moves.at(-1)]).toEqual([undefined, CLAUDE_2.label])
})

test('nothing is offered when that is switched off, and a failed check says so', async () => {
  policy.mode = 'off'
  await report()
  expect(offer()).toBeUndefined()
  policy.mode = 'ask'
  for (const { label } of found) states[label] = new Error('no program')
  await report({ resetsAt: undefined })
  expect(shown()).toMatchObject({ status: 'blocked', error: 'Не удалось проверить доступ. Повторите проверку.' })
})

test('an OpenCode pane may go on elsewhere, but cannot wait', async () => {
  pane!.provider = 'opencode'
  await report({ ...soon, kind: 'unknown' })
  expect([shown().choice, waitAt]).toEqual(['wait', undefined])
  expect(service.wait('p', shown().id)).toEqual({ ok: false, error: 'Не удалось поставить ожидание.' })
})

test.each<[string, LimitNotice, LimitNotice, LimitNotice]>([
  [
    'the surer notice counts, and the screen fills in',
    { source: 'screen', kind: 'model', model: 'Opus', resetsAt: 5, text: 'экран' },
    { source: 'rollout', kind: 'unknown', text: 'файл' },
    { source: 'rollout', kind: 'model', model: 'Opus', resetsAt: 5, text: 'файл' },
  ],
  [
    'the first of two equals stays',
    { source: 'hook', kind: 'session' },
    { source: 'rollout', kind: 'weekly', resetsAt: 7 },
    { source: 'hook', kind: 'session', resetsAt: 7 },
  ],
])('%s', (_, known, next, merged) => {
  expect(mergeLimit(known, next)).toEqual(merged)
})
