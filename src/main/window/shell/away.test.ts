import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryDesktop, type MemoryWindow } from '#desktop'
import { installAwayTracking } from './away.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('the window that the user comes back to hears how long nobody was there', () => {
  const { windows, power } = createMemoryDesktop()
  const [main, other, notice] = [1, 2, 3].map(() => windows.create({} as never) as MemoryWindow)
  installAwayTracking({ windows, power, isUiWindow: (window) => window !== notice })
  const heard = () => [main, other, notice].map((window) => window!.page.sent.splice(0).map(([, period]) => period))
  main!.focus()

  // From one window to the other is not away.
  main!.blur()
  vi.advanceTimersByTime(100)
  other!.focus()
  vi.advanceTimersByTime(60_000)
  expect(heard()).toEqual([[], [], []])

  other!.blur()
  vi.advanceTimersByTime(200)
  const since = Date.now()
  vi.advanceTimersByTime(30_000)
  notice!.focus()
  notice!.blur()
  power.emit('lock')
  vi.advanceTimersByTime(30_000)
  main!.focus()
  expect(heard()).toEqual([[{ since, awayMs: 60_000 }], [], []])

  power.emit('lock')
  vi.advanceTimersByTime(5000)
  power.emit('unlock')
  vi.advanceTimersByTime(500)
  expect(heard()).toEqual([[expect.objectContaining({ awayMs: 5500 })], [], []])
})
