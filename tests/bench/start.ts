import type { Page } from 'playwright-core'
import { createPlace, type Place, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED } from '../journeys/support/terminal.ts'
import { createBrowserFolder, removeBrowserFolder, startBareBrowser } from './support/bare-browser.ts'
import { atMostTimes, benchmark, median } from './support/measure.ts'
import { stateOfShells } from './support/saved-state.ts'

const ROUNDS = 5
const WORKSPACES = 10
const PANES = 5

/** When the page's first content was on the screen, on the clock of the whole machine. */
const firstPaint = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const observer = new PerformanceObserver((list) => {
          const [paint] = list.getEntriesByName('first-contentful-paint')
          if (paint) resolve(performance.timeOrigin + paint.startTime)
        })
        observer.observe({ type: 'paint', buffered: true })
      }),
  )

/** When the workspace's terminals stood in the window, and when a shell had printed its prompt there. */
const usable = (page: Page, panes: number) =>
  page.evaluate(
    (count) =>
      new Promise<{ view: number; prompt: number }>((resolve) => {
        let view = 0
        const look = () => {
          const rows = [...document.querySelectorAll('.xterm-rows')]
          if (!view && rows.length === count) view = Date.now()
          if (view && rows.some((row) => /[$#]\s*$/.test(row.textContent ?? ''))) resolve({ view, prompt: Date.now() })
          else requestAnimationFrame(look)
        }
        look()
      }),
    panes,
  )

async function timeStart<T>(place: Place, display: string, read: (page: Page, startedAt: number) => Promise<T>) {
  const startedAt = Date.now()
  const application = await startApplication({ place, display })
  const times = await read(application.page, startedAt)
  await application.quit()
  return times
}

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const empty = createPlace()
  atEnd(empty.remove)
  empty.write('app/settings.json', SETTLED)
  const full = createPlace()
  atEnd(full.remove)
  full.write('app/state.json', stateOfShells(full.home, WORKSPACES, PANES))
  // Drawn with elements, so that the prompt can be read from the page.
  full.write('app/settings.json', { ...SETTLED, renderer: 'dom' })
  const folder = createBrowserFolder()
  atEnd(() => removeBrowserFolder(folder))

  const timeBare = async () => {
    const startedAt = Date.now()
    const { page, close } = await startBareBrowser(display.name, folder)
    const painted = await firstPaint(page)
    await close()
    return painted - startedAt
  }
  const timeEmpty = () =>
    timeStart(empty, display.name, async (page, startedAt) => (await firstPaint(page)) - startedAt)
  const timeFull = () =>
    timeStart(full, display.name, async (page, startedAt) => {
      const { view, prompt } = await usable(page, PANES)
      return { view: view - startedAt, prompt: prompt - startedAt }
    })

  const rounds: { bare: number; painted: number; view: number; prompt: number }[] = []
  // The first round makes the browsers' data folders, which a user has from the second start on.
  for (let round = 0; round <= ROUNDS; round++) {
    const times = { bare: await timeBare(), painted: await timeEmpty(), ...(await timeFull()) }
    if (round > 0) rounds.push(times)
  }

  const of = (name: keyof (typeof rounds)[0]) => median(rounds.map((times) => times[name]))
  const peer = { unit: 'ms', peer: 'bare browser', theirs: of('bare') }
  const saved = `${WORKSPACES} workspaces, ${WORKSPACES * PANES} panes`
  return [
    { what: 'Start to the first painted page', ours: of('painted'), ...peer, aim: atMostTimes(2) },
    { what: `Start to a usable view, ${saved}`, ours: of('view'), ...peer, aim: atMostTimes(2.2) },
    { what: 'Start to the first prompt in it', ours: of('prompt'), ...peer },
  ]
})
