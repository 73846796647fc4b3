import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DesktopWindow, MessageBox } from '#desktop'
import { attachRecovery } from './recovery.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function recovering() {
  const listeners = new Map<string, (details: object) => void>()
  const on = listeners.set.bind(listeners)
  const page = { on, address: () => '' }
  const message = vi.fn(async (_box: MessageBox) => 0)
  const reload = vi.fn()
  attachRecovery({ page, on, isDestroyed: () => false } as unknown as DesktopWindow, {
    dialogs: { message } as never,
    hotfix: { folder: () => undefined, noteFailure: () => false },
    quitting: () => false,
    reload,
  })
  /** How long the page stayed away. */
  const crash = async () => {
    const crashedAt = Date.now()
    listeners.get('gone')?.({ reason: 'crashed' })
    await vi.runAllTimersAsync()
    return Date.now() - crashedAt
  }
  return { crash, message, reload, close: () => listeners.get('closed')?.({}) }
}

test('three crashes are waited out ever longer, the fourth is asked about, and the answer starts afresh', async () => {
  const { crash, message, reload } = recovering()
  expect([await crash(), await crash(), await crash()]).toEqual([500, 1000, 1500])
  expect(message).not.toHaveBeenCalled()
  await crash()
  expect(message).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ careful: true }), expect.anything())
  expect(reload).toHaveBeenCalledTimes(4)
  expect(await crash()).toBe(500)
})

test('a crash of more than a minute ago no longer counts', async () => {
  const { crash } = recovering()
  await crash()
  vi.advanceTimersByTime(60_000)
  expect(await crash()).toBe(500)
})

test('with the crashed window its question goes', async () => {
  const { crash, message, close } = recovering()
  message.mockReturnValue(new Promise(() => {}))
  for (let times = 0; times < 4; times++) await crash()
  const [box] = message.mock.calls[0]!
  expect(box.signal?.aborted).toBe(false)
  close()
  expect(box.signal?.aborted).toBe(true)
})
