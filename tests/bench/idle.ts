import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED, screenShows } from '../journeys/support/terminal.ts'
import { atMost, benchmark } from './support/measure.ts'
import { memoryOf } from './support/memory.ts'
import { stateOfShells } from './support/saved-state.ts'

// What the application costs while nobody uses it: main process, daemon, shells and all processes of the browser.

const PANES = 20
/** The histories with the shells' first prompts are saved after a minute, and V8 collects what that leaves behind. */
const SETTLE_MS = 80_000
const WATCH_MS = 30_000
const TICK_MS = 10

/** Processor time of the process and all below it, also of those that have ended. */
function cpuMs(root: number): number {
  const all = readdirSync('/proc').flatMap((pid) => {
    try {
      const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ').map(Number)
      return { pid: Number(pid), parent: fields[1], ticks: fields.slice(11, 15).reduce((sum, each) => sum + each) }
    } catch {
      return [] // no process, or one that has just ended
    }
  })
  const tree = all.filter(({ pid }) => pid === root)
  for (const { pid } of tree) tree.push(...all.filter(({ parent }) => parent === pid))
  return tree.reduce((sum, { ticks }) => sum + ticks * TICK_MS, 0)
}

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const place = createPlace()
  atEnd(place.remove)
  place.write('app/state.json', stateOfShells(place.home, 1, PANES))
  place.write('app/settings.json', SETTLED)
  const application = await startApplication({ place, display: display.name })
  atEnd(application.quit)
  for (let pane = 1; pane <= PANES; pane++) await screenShows(application.page, `w1p${pane}`, /[$#]$/)

  await sleep(SETTLE_MS)
  const before = cpuMs(application.process.pid!)
  await sleep(WATCH_MS)
  const ours = ((cpuMs(application.process.pid!) - before) / WATCH_MS) * 100
  const memory = memoryOf(application.process.pid!, 'VmRSS')
  return [
    { what: `Idle with ${PANES} panes, share of a core`, unit: '%', ours, aim: atMost(1.5, '%') },
    { what: "The main process's memory then", unit: 'MB', ours: memory, aim: atMost(150, 'MB') },
  ]
})
