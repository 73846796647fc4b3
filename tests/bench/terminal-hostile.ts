import { existsSync, writeFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED, screenShows, typeLine } from '../journeys/support/terminal.ts'
import { watchEchoes } from './support/echoes.ts'
import { hostileText } from './support/hostile-text.ts'
import { atMost, benchmark, median } from './support/measure.ts'
import { stateOfShells } from './support/saved-state.ts'

// How long the echo of a key takes while a visible and a hidden pane print escape sequences that ask for endless work.

const TYPED = 'w1p1'
const VISIBLE = 'w1p2'
const HIDDEN = 'w2p1'
const MEGABYTES = 10
const KEY_PAUSE_MS = 700
const LIMIT_MS = 600_000

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const place = createPlace()
  atEnd(place.remove)
  place.write('app/state.json', stateOfShells(place.home, 2, 2))
  // Drawn with elements, so that the page can tell what is on the screen.
  place.write('app/settings.json', { ...SETTLED, renderer: 'dom' })
  writeFileSync(`${place.home}/text`, hostileText(MEGABYTES * 1e6))
  const { page, quit } = await startApplication({ place, display: display.name })
  atEnd(quit)

  // The terminal's answers are thrown away. The last question is answered once the widget has parsed all before it.
  const print = (paneId: string) =>
    typeLine(
      page,
      paneId,
      `stty -echo -icanon; until [ -e go ]; do sleep 0.1; done; (cat text; printf '\\ec\\e[?7777$p') & ` +
        `grep -aq '?7777;0' < <(stdbuf -o0 tr '$' '\\n' < /dev/tty) && touch ${paneId}.done; cat > /dev/null`,
    )
  for (const paneId of [HIDDEN, VISIBLE]) {
    await page.getByText(paneId.slice(0, 2), { exact: true }).last().click()
    await screenShows(page, paneId, /[$#]$/)
    await print(paneId)
  }
  const echoes = await watchEchoes(page, TYPED)

  writeFileSync(`${place.home}/go`, '')
  const startedAt = performance.now()
  while (![HIDDEN, VISIBLE].every((paneId) => existsSync(`${place.home}/${paneId}.done`))) {
    if (performance.now() - startedAt > LIMIT_MS) throw new Error('The panes did not get through their text')
    await echoes.press()
    await sleep(KEY_PAUSE_MS)
  }
  const seconds = (performance.now() - startedAt) / 1000
  const delays = await echoes.take()
  const what = `Key beside 2 × ${MEGABYTES} MB of hostile sequences`
  return [
    { what: `${what}, median`, unit: 'ms', ours: median(delays) },
    { what: `${what}, slowest`, unit: 'ms', ours: Math.max(...delays), aim: atMost(1000, 'ms') },
    { what: 'Until both panes have parsed them', unit: 's', ours: seconds },
  ]
})
