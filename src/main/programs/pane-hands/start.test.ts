import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import { systemClock } from '#main/base/timing'
import { createPaneHands, type PaneHandsDeps } from './subsystem.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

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
