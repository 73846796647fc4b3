import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED, screenShows, typeLine } from '../journeys/support/terminal.ts'
import { atMostMore, benchmark, type Figure, median, percentile } from './support/measure.ts'
import { writeSample } from './support/sample-text.ts'
import { stateOfShells } from './support/saved-state.ts'

// How long the echo of a key takes while other panes of the same page print without end.

const TYPED = 'w1p1'
const FLOODED = ['w1p2', 'w1p3', 'w1p4']
const KEYS = 150
const KEY_PAUSE_MS = 40
const SETTLE_MS = 1000
const FRAME_MS = 17

type PageScope = typeof globalThis & { pressed: number[]; delays: number[] }

/** Each key is counted until its own character is on the screen; several may be under way. */
const watchKeys = (page: Page) =>
  page.evaluate((paneId) => {
    const scope = globalThis as PageScope
    Object.assign(scope, { pressed: [], delays: [] })
    const rows = document.querySelector(`[data-pane-id="${paneId}"] .xterm-rows`)!
    const isKey = ({ key }: KeyboardEvent) => key === 'x'
    addEventListener('keydown', (event) => isKey(event) && scope.pressed.push(event.timeStamp), true)
    new MutationObserver(() => {
      const shown = rows.textContent?.split('x').length ?? 1
      const now = performance.now()
      while (scope.delays.length < shown - 1) scope.delays.push(now - scope.pressed[scope.delays.length]!)
    }).observe(rows, { childList: true, subtree: true, characterData: true })
  }, TYPED)

async function keyDelays(page: Page): Promise<number[]> {
  await page.locator(`[data-pane-id="${TYPED}"] .xterm-helper-textarea`).focus()
  await sleep(SETTLE_MS)
  for (let key = 0; key < KEYS; key++) {
    await page.keyboard.press('x')
    await sleep(KEY_PAUSE_MS)
  }
  await sleep(SETTLE_MS)
  return page.evaluate((count) => (globalThis as PageScope).delays.slice(-count), KEYS)
}

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const place = createPlace()
  atEnd(place.remove)
  place.write('app/state.json', stateOfShells(place.home, 1, 1 + FLOODED.length))
  // Drawn with elements, so that the page can tell what is on the screen.
  place.write('app/settings.json', { ...SETTLED, renderer: 'dom' })
  writeSample(`${place.home}/text`, 5)
  const { page, quit } = await startApplication({ place, display: display.name })
  atEnd(quit)
  for (const id of [TYPED, ...FLOODED]) await screenShows(page, id, /[$#]$/)
  await typeLine(page, TYPED, 'clear; stty -icanon; cat > /dev/null')
  await sleep(SETTLE_MS)
  await watchKeys(page)

  const quiet = await keyDelays(page)
  const figures: Figure[] = []
  for (const [at, id] of FLOODED.entries()) {
    await typeLine(page, id, 'while :; do cat ~/text; done')
    if (at > 0 && at < FLOODED.length - 1) continue
    const delays = await keyDelays(page)
    const what = `Key press to its character, ${at + 1} flooded beside`
    const peer = 'none flooded'
    figures.push(
      { what, unit: 'ms', ours: median(delays), peer, theirs: median(quiet), aim: atMostMore(FRAME_MS, 'ms') },
      { what: `${what}, 99 %`, unit: 'ms', ours: percentile(delays, 0.99), peer, theirs: percentile(quiet, 0.99) },
    )
  }
  return figures
})
