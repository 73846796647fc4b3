import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { screenShows, typeLine } from '../../journeys/support/terminal.ts'

/** Quicker than anybody types. */
const TYPING_PAUSE_MS = 30

type PageScope = typeof globalThis & { pressed: number[]; delays: number[] }

/**
 * Makes the pane echo what is typed, and times each key until its own character is on the screen; several may be under
 * way. The pane has to be drawn with elements.
 */
export async function watchEchoes(page: Page, paneId: string) {
  const pane = `[data-pane-id="${paneId}"]`
  await screenShows(page, paneId, /[$#]$/)
  await typeLine(page, paneId, 'clear; stty -icanon; echo ready; cat > /dev/null')
  await page.waitForFunction(
    (pane) => document.querySelector(`${pane} .xterm-rows`)?.textContent?.trim() === 'ready',
    pane,
  )
  await page.evaluate((pane) => {
    const scope = globalThis as PageScope
    Object.assign(scope, { pressed: [], delays: [] })
    const rows = document.querySelector(`${pane} .xterm-rows`)!
    addEventListener('keydown', ({ key, timeStamp }) => key === 'x' && scope.pressed.push(timeStamp), true)
    new MutationObserver(() => {
      const shown = rows.textContent?.split('x').length ?? 1
      const now = performance.now()
      while (scope.delays.length < shown - 1) scope.delays.push(now - scope.pressed[scope.delays.length]!)
    }).observe(rows, { childList: true, subtree: true, characterData: true })
  }, pane)
  let taken = 0
  const press = () => page.keyboard.press('x')
  return {
    focus: () => page.locator(`${pane} .xterm-helper-textarea`).focus(),
    press,
    async typeKeys(count: number) {
      for (let key = 0; key < count; key++) await press().then(() => sleep(TYPING_PAUSE_MS))
    },
    /** Types until the work has ended. */
    async typeDuring<T>(work: Promise<T>): Promise<T> {
      let over = false
      const stop = () => {
        over = true
      }
      work.then(stop, stop)
      while (!over) await press().then(() => sleep(TYPING_PAUSE_MS))
      return work
    },
    /** The delays of all keys since the last call. */
    async take(): Promise<number[]> {
      await page.waitForFunction(
        () => (globalThis as PageScope).delays.length === (globalThis as PageScope).pressed.length,
      )
      const delays = await page.evaluate((from) => (globalThis as PageScope).delays.slice(from), taken)
      taken += delays.length
      return delays
    },
  }
}
