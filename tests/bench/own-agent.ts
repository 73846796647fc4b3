import { setTimeout as sleep } from 'node:timers/promises'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { SETTLED, savedState, screenShows, shellPane, workspace } from '../journeys/support/terminal.ts'
import { atMost, benchmark, median, percentile } from './support/measure.ts'

const WORKSPACES = 10
/** As many as the agent takes in a minute. */
const COMMANDS = 6
const PAUSE_MS = 300

await benchmark(async (atEnd) => {
  const place = createPlace()
  atEnd(place.remove)
  const shells = Array.from({ length: WORKSPACES }, (_, index) =>
    workspace(`w${index}`, place.home, [shellPane(`p${index}`)]),
  )
  place.write('app/settings.json', SETTLED)
  place.write('app/state.json', savedState(...shells))
  const { page, quit } = await startApplication({ place })
  atEnd(quit)
  await screenShows(page, 'p0', /[$#]$/, 60_000)

  const times: number[] = []
  for (let command = 0; command < COMMANDS; command++) {
    const text = `переименуй терминал 1 в Проверка ${command}`
    times.push(
      await page.evaluate(async (given) => {
        const start = performance.now()
        const shown = new Promise<number>((resolve) => {
          const observer = new MutationObserver(() => {
            if (!document.body.textContent.includes(given.slice(-'Проверка 0'.length))) return
            observer.disconnect()
            resolve(performance.now() - start)
          })
          observer.observe(document.body, { subtree: true, childList: true, characterData: true })
        })
        await yelto.yeltSubmit({ text: given })
        return shown
      }, text),
    )
    await sleep(PAUSE_MS)
  }
  const aim = atMost(100, 'ms')
  return [
    { what: 'From a command to its first effect on the screen', unit: 'ms', ours: median(times), aim },
    { what: 'The slowest', unit: 'ms', ours: percentile(times, 1) },
  ]
})
