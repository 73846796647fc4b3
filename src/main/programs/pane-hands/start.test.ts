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
