import { setTimeout as sleep } from 'node:timers/promises'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED, screenShows, typeLine } from '../journeys/support/terminal.ts'
import { watchEchoes } from './support/echoes.ts'
import { atMostMore, benchmark, median, percentile } from './support/measure.ts'
import { writeSample } from './support/sample-text.ts'
import { stateOfShells } from './support/saved-state.ts'
import type { Figure } from './support/table.ts'

// How long the echo of a key takes while other panes of the same page print without end.

const TYPED = 'w1p1'
const FLOODED = ['w1p2', 'w1p3', 'w1p4']
const KEYS = 150
const KEY_PAUSE_MS = 40
const SETTLE_MS = 1000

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
  for (const id of FLOODED) await screenShows(page, id, /[$#]$/)
  const echoes = await watchEchoes(page, TYPED)
  const keyDelays = async () => {
    await echoes.focus()
    await sleep(SETTLE_MS)
    for (let key = 0; key < KEYS; key++) {
      await echoes.press()
      await sleep(KEY_PAUSE_MS)
    }
    return echoes.take()
  }

  const quiet = await keyDelays()
  const figures: Figure[] = []
  for (const [at, id] of FLOODED.entries()) {
    await typeLine(page, id, 'while :; do cat ~/text; done')
    if (at > 0 && at < FLOODED.length - 1) continue
    const delays = await keyDelays()
    const what = `Key press to its character, ${at + 1} flooded beside`
    const peer = 'none flooded'
    figures.push(
      { what, unit: 'ms', ours: median(delays), peer, theirs: median(quiet), aim: atMostMore(10, 'ms') },
      { what: `${what}, 99 %`, unit: 'ms', ours: percentile(delays, 0.99), peer, theirs: percentile(quiet, 0.99) },
    )
  }
  return figures
})
