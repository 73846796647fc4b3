import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createPrepareUpdate } from './prepare-update.ts'

beforeEach(() => {
  vi.useFakeTimers({ now: 1000 })
})
afterEach(() => {
  vi.useRealTimers()
})

test.each([
  { name: 'quick or failing work', work: () => Promise.reject(new Error('сломано')), takes: 0 },
  { name: 'work without an end', work: () => new Promise(() => {}), takes: 6000 },
])('an update waits $takes ms for $name', async ({ work, takes }) => {
  const prepare = createPrepareUpdate({
    turns: { freeze: () => 2 },
    chats: { freeze: () => 1 },
    saveMirrors: work,
    flushState: work,
  })
  const run = async () => {
    const answer = prepare().then((counts) => ({ ...counts, at: Date.now() }))
    await vi.advanceTimersByTimeAsync(10_000)
    return answer
  }
  expect(await run()).toEqual({ panes: 2, chats: 1, at: 1000 + takes })
})
