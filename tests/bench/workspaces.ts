import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { createPlace, startApplication, until } from '../journeys/support/application.ts'
import { SETTLED, savedState, screenShows, shellPane, workspace } from '../journeys/support/terminal.ts'

const PANES = 50
const DRAG_MS = 3000
/** A mouse reports its place more often than a screen shows pictures. */
const MOVE_GAP_MS = 4
const SWING_PX = 60

/** Swings a bar to and fro; answers the milliseconds between the pictures, ascending. */
async function dragBar(page: Page, selector: string): Promise<number[]> {
  const bars = await page.locator(selector).all()
  const box = await bars[bars.length >> 1]!.boundingBox()
  if (!box) throw new Error(`No bar to drag: ${selector}`)
  const x = box.x + box.width / 2
  const y = box.y + box.height / 2
  await page.mouse.move(x, y)
  await page.mouse.down()
  const pictures = page.evaluate(
    (limit) =>
      new Promise<number[]>((resolve) => {
        const gaps: number[] = []
        let last: number | undefined
        const start = performance.now()
        const next = (now: number) => {
          if (last !== undefined) gaps.push(now - last)
          last = now
          if (now - start < limit) requestAnimationFrame(next)
          else resolve(gaps)
        }
        requestAnimationFrame(next)
      }),
    DRAG_MS,
  )
  let done = false
  pictures.finally(() => (done = true))
  for (let step = 0; !done; step++) {
    const offset = Math.sin(step / 40) * SWING_PX
    await page.mouse.move(x + offset, y + offset)
    await sleep(MOVE_GAP_MS)
  }
  await page.mouse.up()
  return (await pictures).sort((a, b) => a - b)
}

const place = createPlace()
const ids = Array.from({ length: PANES }, (_, index) => `p${index}`)
place.write('app/settings.json', SETTLED)
place.write('app/state.json', savedState(workspace('w1', place.home, ids.map(shellPane))))
const application = await startApplication({ place })
try {
  const { page } = application
  for (const id of ids) await screenShows(page, id, /[$#]$/, 60_000)
  await until('all terminals', async () => (await page.locator('.xterm').count()) === PANES)
  await page.evaluate((all) => {
    for (const id of all) yelto.ptyInput(id, 'seq 200\r')
  }, ids)
  await sleep(2000)
  for (const [name, selector] of [
    ['an upright bar', '.split-bar-x'],
    ['a flat bar', '.split-bar-y'],
    ['a corner', '.split-corner'],
  ] as const) {
    const gaps = await dragBar(page, selector)
    const rate = 1000 / (gaps.reduce((sum, gap) => sum + gap, 0) / gaps.length)
    const late = gaps[Math.floor(gaps.length * 0.95)]!
    console.log(
      `${PANES} panes, dragging ${name}: ${rate.toFixed(0)} pictures a second, 95% of them within ${late.toFixed(0)} ms`,
    )
    await sleep(1000)
  }
} finally {
  await application.quit()
  place.remove()
}
process.exit(0)
