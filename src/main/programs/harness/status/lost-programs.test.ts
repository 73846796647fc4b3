import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import type { AgentStatus } from '#shared/programs/harness'
import { createLostPrograms } from './lost-programs.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Panes by their status; those in `dead` have only their shells left. */
function panes(statuses: Record<string, AgentStatus>, dead: string[]) {
  const found: string[] = []
  const gone = vi.fn(async (paneIds: readonly string[]) => paneIds.filter((paneId) => dead.includes(paneId)))
  const programs = createLostPrograms({
    clock: systemClock,
    statusOf: (paneId) => statuses[paneId],
    gone,
    onLost(paneId) {
      statuses[paneId] = 'idle'
      found.push(paneId)
    },
    isHandStarted: () => false,
    onHandStartedGone: vi.fn(),
  })
  return { programs, gone, found }
}

test('a program that dies at work is found at once, also when something prints on in its place', async () => {
  const { programs, found } = panes({ silent: 'working', loud: 'waiting', rests: 'idle' }, ['silent', 'loud', 'rests'])
  for (const paneId of ['silent', 'rests']) programs.printed(paneId)
  await vi.advanceTimersByTimeAsync(1000)
  expect(found).toEqual(['silent'])

  for (let at = 0; at < 20; at++) {
    programs.printed('loud')
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(found).toEqual(['silent', 'loud'])
})

test('one look at the processes does for all panes', async () => {
  const { programs, gone, found } = panes({ one: 'working', two: 'working', three: 'working' }, ['three'])
  for (let at = 0; at < 60; at++) {
    for (const paneId of ['one', 'two', 'three']) programs.printed(paneId)
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(found).toEqual(['three'])
  expect(gone.mock.calls.length).toBeLessThanOrEqual(3)
})
