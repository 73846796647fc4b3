import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { prepareUpdate } from './prepare-update.ts'

beforeEach(() => {
  vi.useFakeTimers({ now: 1000 })
})
afterEach(() => {
  vi.useRealTimers()
})

test.each([
  { name: 'quick or failing work', work: () => Promise.reject<void>(new Error('сломано')), takes: 0 },
  { name: 'work without an end', work: () => new Promise<void>(() => {}), takes: 6000 },
])('an update waits $takes ms for $name', async ({ work, takes }) => {
  const run = async () => {
    const answer = prepareUpdate({
      continuation: { freeze: () => 2 },
      threads: { freeze: () => 1 },
      terminals: { files: { savePanes: work }, mirror: { all: () => [] } },
      begunTexts: { keepForUpdate: work },
      stored: { state: { flush: work } },
      conversations: { flushLinks: work },
    }).then((counts) => ({ ...counts, at: Date.now() }))
    await vi.advanceTimersByTimeAsync(10_000)
    return answer
  }
  expect(await run()).toEqual({ panes: 2, chats: 1, at: 1000 + takes })
})
