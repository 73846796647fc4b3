// The panel of sessions over 3,000 conversations of one project, in the real application.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { claudeTranscript, claudeTurn } from '#main/programs/conversations/testing'
import { createPlace, reloadAtWork, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED, savedState, shellPane, workspace } from '../journeys/support/terminal.ts'
import { atMost, benchmark, median } from './support/measure.ts'
import type { Aim } from './support/table.ts'

const SESSIONS = 3000
const ROUNDS = 3
const SCROLL_MS = 3000
/** A quick turn of the wheel: more than a row with every picture. */
const SCROLL_STEP_PX = 80
/** So long after its start a page lets a first list wait for an idle moment. */
const STARTING_MS = 6000

/** A screen of 60 Hz never gives quite 60. */
const SMOOTH: Aim = { text: '≥ 58 /s', reached: (rate) => rate >= 58 }

const toggle = (page: Page) => page.getByRole('button', { name: 'Сессии', exact: true })

/** From the click on the title bar's button to the picture with the first rows. */
const timeOfOpening = (page: Page) =>
  toggle(page).evaluate(async (button: HTMLElement) => {
    const start = performance.now()
    button.click()
    do await new Promise(requestAnimationFrame)
    while (!document.querySelector('.session-row'))
    await new Promise((resolve) => setTimeout(resolve))
    return performance.now() - start
  })

const picturesWhileScrolling = (page: Page) =>
  page.locator('.sessions-list').evaluate(
    async (list, { ms, step }) => {
      const start = await new Promise(requestAnimationFrame)
      let [pictures, now] = [0, start]
      for (; now - start < ms; pictures++) {
        list.scrollTop += step
        now = await new Promise(requestAnimationFrame)
      }
      return (pictures * 1000) / (now - start)
    },
    { ms: SCROLL_MS, step: SCROLL_STEP_PX },
  )

await benchmark(async (atEnd) => {
  const display = await startDisplay('1400x900x24')
  atEnd(display.close)
  const place = createPlace()
  atEnd(place.remove)
  const [root, temporary] = [join(place.home, 'project'), join(place.home, 'tmp')]
  for (const folder of [root, temporary]) mkdirSync(folder)
  for (let at = 0; at < SESSIONS; at++) {
    const title = `Задача ${at}: ${'почини форму входа на телефонах, '.repeat(at % 4)}и проверь`
    claudeTranscript(join(place.home, '.claude'), root).add(...claudeTurn(title, 'Готово'))
  }
  place.write('app/settings.json', { ...SETTLED, renderer: 'dom' })
  place.write('app/state.json', savedState(workspace('w1', root, [shellPane('p1')])))
  // Sessions of a folder below the temporary one count as runs without a human.
  const { page, quit } = await startApplication({ place, display: display.name, env: { TMPDIR: temporary } })
  atEnd(quit)
  await toggle(page).waitFor()
  await sleep(STARTING_MS)

  const cold = await timeOfOpening(page)
  const listed = Number(await page.locator('.sessions-search small').textContent())
  if (listed !== SESSIONS) throw new Error(`The panel lists ${listed} sessions`)

  const [fresh, again]: [number[], number[]] = [[], []]
  for (let round = 0; round < ROUNDS; round++) {
    await toggle(page).evaluate((button: HTMLElement) => button.click())
    // A new page has no list of its own: it is the main process that is warm.
    await reloadAtWork(page)
    await toggle(page).waitFor()
    await sleep(STARTING_MS)
    fresh.push(await timeOfOpening(page))
    await toggle(page).evaluate((button: HTMLElement) => button.click())
    again.push(await timeOfOpening(page))
  }
  const aim = atMost(300, 'ms')
  return [
    { what: 'the panel of 3,000 sessions: first rows, cold', unit: 'ms', ours: cold },
    { what: '… in a new page, the main process warm', unit: 'ms', ours: median(fresh), aim },
    { what: '… opened again', unit: 'ms', ours: median(again), aim },
    { what: '… pictures while scrolling', unit: '/s', ours: await picturesWhileScrolling(page), aim: SMOOTH },
  ]
})
