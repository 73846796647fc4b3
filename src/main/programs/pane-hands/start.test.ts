import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import { systemClock } from '#main/base/timing'
import { createPaneHands, type PaneHands, type PaneHandsDeps } from './subsystem.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

test.each([
  ['whose copy of a large project takes minutes is waited for', true, { ok: true, fresh: true }],
  ['that nobody starts is given up', false, { ok: false, reason: 'программа в терминале не запустилась' }],
])('a pane %s', async (_, isLaunching, answer) => {
  const upAt = Date.now() + 5 * 60_000
  const { ensure } = createPaneHands({
    clock: systemClock,
    shell: { inPage: fakePage({ ensurePane: () => ({ ok: true, spawned: true }) }) },
    terminals: { has: () => Date.now() >= upAt, isLaunching: () => isLaunching, on: () => () => {} },
    harness: { awaitsAnswer: () => false },
  } as unknown as PaneHandsDeps)
  const ensured = ensure('p')
  await vi.advanceTimersByTimeAsync(isLaunching ? 5 * 60_000 : 20_000)
  expect(await ensured).toEqual(answer)
})

test.each([
  ['nobody answers', Number.POSITIVE_INFINITY],
  ['is followed by another one', 5000],
])('a question before the start that %s holds up a text only as long as its sender waits', async (_, answeredIn) => {
  const startedAt = Date.now()
  const isBetween = () => Date.now() >= startedAt + answeredIn && Date.now() < startedAt + answeredIn + 1000
  const { ensure } = createPaneHands({
    clock: systemClock,
    shell: { inPage: fakePage({ ensurePane: () => ({ ok: true, spawned: true }) }) },
    terminals: { has: () => false, isLaunching: () => true, on: () => () => {} },
    harness: { awaitsAnswer: () => !isBetween() },
  } as unknown as PaneHandsDeps)
  const answered = vi.fn()
  void ensure('p', { wait: 20_000 }).then(answered)
  await vi.advanceTimersByTimeAsync(21_000)
  const reason = 'перед запуском программы нужен ответ человека: доверяет ли он папке'
  expect(answered).toHaveBeenCalledWith({ ok: false, reason })
})

const HOUR = 60 * 60_000
const LATER = { ok: false, reason: 'не сейчас' }
test.each([
  ['asks the human gets its text when he is back', [0, 14 * HOUR], 14 * HOUR, { ok: true }],
  ['is slow to start gets its text, however late the human answers it', [30_000, HOUR], HOUR + 60_000, { ok: true }],
  ['never gets ready gives its text back', [0, 0], HOUR / 2, LATER],
] as const)('a program that %s', async (_, [asksFrom, asksUntil], endsAfter, answer) => {
  const startedAt = Date.now()
  const passed = () => Date.now() - startedAt
  const asksHuman = () => passed() >= asksFrom && passed() < asksUntil
  const { requests } = createPaneHands({
    clock: systemClock,
    terminals: { has: () => true, isEnding: () => false },
    harness: {
      prompts: {
        asksHuman,
        hasDraft: () => false,
        keysRefusal: async () => undefined,
        submit: async () =>
          answer.ok && passed() >= endsAfter ? answer : { ...LATER, until: asksHuman() ? 'answered' : 'ready' },
      },
    },
  } as unknown as PaneHandsDeps)
  const answered = vi.fn()
  void requests['pane:submit']('p', 'раз', true).then(answered)
  await vi.advanceTimersByTimeAsync(endsAfter - 1000)
  expect(answered).not.toHaveBeenCalled()
  // The page that has given the text is loaded anew.
  const heard = requests['pane:submitted']('p', 'раз')
  expect(requests['pane:submitted']('p', 'два')).toBeNull()
  await vi.advanceTimersByTimeAsync(2000)
  expect(answered).toHaveBeenCalledWith(answer)
  expect(await heard).toEqual(answer)
  expect(requests['pane:submitted']('p', 'раз')).toBeNull()
})

test('who is asked about the folder and then by the program hears once that a text waits for him', async () => {
  const startedAt = Date.now()
  const isUp = () => Date.now() >= startedAt + 60_000
  const isAsking = () => Date.now() < startedAt + 120_000
  const { submit } = createPaneHands({
    clock: systemClock,
    shell: { inPage: fakePage({ ensurePane: () => ({ ok: true, spawned: true }) }) },
    terminals: { has: isUp, isEnding: () => false, isLaunching: () => !isUp(), on: () => () => {} },
    harness: {
      awaitsAnswer: isAsking,
      statusOf: () => undefined,
      prompts: { asksHuman: isAsking, keysRefusal: async () => undefined, submit: async () => ({ ok: true }) },
    },
  } as unknown as PaneHandsDeps)
  const onWait = vi.fn()
  const given = submit('p', 'раз', { wait: HOUR, afterTurn: true, onWait })
  await vi.advanceTimersByTimeAsync(130_000)
  expect(await given).toEqual({ ok: true })
  expect(onWait).toHaveBeenCalledTimes(1)
})

test('the human still has time to answer a program, so that it gets its text, after his machine has slept', async () => {
  let [isAsking, slept] = [true, 0]
  const now = performance.now.bind(performance)
  vi.spyOn(performance, 'now').mockImplementation(() => now() + slept)
  const { submit } = createPaneHands({
    terminals: { has: () => true, isEnding: () => false },
    harness: {
      awaitsAnswer: () => isAsking,
      statusOf: () => undefined,
      prompts: { keysRefusal: async () => undefined, submit: async () => ({ ok: true }) },
    },
  } as unknown as PaneHandsDeps)
  const given = submit('p', 'раз', { wait: HOUR / 2, afterTurn: true })
  await vi.advanceTimersByTimeAsync(60_000)
  slept = HOUR
  await vi.advanceTimersByTimeAsync(60_000)
  isAsking = false
  await vi.advanceTimersByTimeAsync(1000)
  expect(await given).toEqual({ ok: true })
})

test('a text for the time after the turn waits for one of which the program only tells when the text comes', async () => {
  const startedAt = Date.now()
  const passed = () => Date.now() - startedAt
  const works = () => passed() >= 1500 && passed() < 60_000
  const { submit } = createPaneHands({
    clock: systemClock,
    terminals: { has: () => true, isEnding: () => false, output: { endOf: () => undefined } },
    harness: {
      awaitsAnswer: () => false,
      statusOf: () => (works() ? 'working' : 'idle'),
      prompts: {
        asksHuman: () => false,
        keysRefusal: async () => undefined,
        promptReady: () => false,
        submit: async (_paneId: string, _text: string, { afterTurn }: { afterTurn?: boolean }) =>
          afterTurn && passed() < 1500 ? { ok: false, reason: 'не сейчас', until: 'ready' } : { ok: true },
      },
    },
  } as unknown as PaneHandsDeps)
  const given = vi.fn()
  void submit('p', 'раз', { wait: HOUR, afterTurn: true }).then(given)
  await vi.advanceTimersByTimeAsync(59_000)
  expect(given).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(5000)
  expect(given).toHaveBeenCalledWith({ ok: true })
})

type Shown = 'question' | 'trust' | 'draft'
test.each<[string, Shown, Shown, Awaited<ReturnType<PaneHands['submit']>>]>([
  [
    'right after it asked for trust, as the last of its questions, is not started again',
    'question',
    'trust',
    { ok: false, reason: 'программа в терминале завершилась после вопроса, доверяет ли человек папке' },
  ],
  ['long after the user trusted the folder is started again', 'trust', 'draft', { ok: true }],
])('a program that ends %s for a text', async (_, first, then, answer) => {
  const startedAt = Date.now()
  let isAnew = false
  const hasEnded = () => !isAnew && Date.now() >= startedAt + 60_000
  const shown = () => (Date.now() < startedAt + 10_000 ? first : then)
  const inPage = fakePage({
    ensurePane() {
      isAnew = true
      return { ok: true, spawned: true }
    },
  })
  const { submit } = createPaneHands({
    clock: systemClock,
    shell: { inPage },
    terminals: {
      has: () => !hasEnded(),
      isEnding: () => false,
      isLaunching: () => false,
      on: () => () => {},
      output: { endOf: () => (hasEnded() ? { exitCode: 1 } : undefined) },
    },
    harness: {
      awaitsAnswer: () => false,
      prompts: {
        asksHuman: () => !hasEnded() && shown() !== 'draft',
        hasDraft: () => !hasEnded() && shown() === 'draft',
        keysRefusal: async () => (!hasEnded() && shown() === 'trust' ? 'только он сам' : undefined),
        submit: async () =>
          isAnew ? { ok: true } : { ok: false, reason: 'не сейчас', until: shown() === 'draft' ? 'sent' : 'answered' },
      },
    },
  } as unknown as PaneHandsDeps)
  const given = submit('p', 'раз', { wait: HOUR, behindDraft: true })
  await vi.advanceTimersByTimeAsync(70_000)
  expect(await given).toEqual(answer)
})
