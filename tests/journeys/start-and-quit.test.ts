import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createPlace, type Place, type RunningApplication, startApplication, until } from './support/application.ts'
import { startDisplay, type TestDisplay } from './support/display.ts'
import { SETTLED, savedState, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

const PANES = Array.from({ length: 10 }, (_, place) => `t${place}`)
/** The user shuts the computer down: nothing may hold it up. */
const LIMIT_MS = 4000

let display: TestDisplay
let place: Place
let application: RunningApplication | undefined

beforeEach(async () => {
  display = await startDisplay()
  place = createPlace()
  place.write('app/settings.json', SETTLED)
  place.write('app/state.json', savedState(workspace('w1', place.home, PANES.map(shellPane))))
})
afterEach(async () => {
  await application?.quit()
  place.remove()
  await display.close()
})

/** Every process that was started with the test's data folder, and so by the application or one of its own. */
function running(): string[] {
  return readdirSync('/proc').flatMap((pid) => {
    try {
      const environment = readFileSync(`/proc/${pid}/environ`, 'utf8')
      return environment.includes(place.data)
        ? [readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')]
        : []
    } catch {
      return [] // no process, or one that has just ended
    }
  })
}

test('a service that cannot start keeps nothing else from working', async () => {
  // No place for its coordinates.
  mkdirSync(join(place.data, 'control.json'))
  application = await startApplication({ place, display: display.name })
  await screenShows(application.page, 't0', /[$#]$/)
  await typeLine(application.page, 't0', 'echo wor"ks"')
  await screenShows(application.page, 't0', /^works$/m)
  expect(application.log()).toContain('control-сервер не запустился:')
  expect(await application.quit()).toBe(0)
  application = undefined
})

test('ten busy panes are saved and ended within the time that quitting has, and nothing is left', async () => {
  application = await startApplication({ place, display: display.name })
  const { page } = application
  for (const id of PANES) {
    await screenShows(page, id, /[$#]$/)
    await typeLine(page, id, `setsid sleep 4242 & echo sa"id-${id}"; sleep 4242`)
  }
  for (const id of PANES) await screenShows(page, id, `said-${id}`)
  expect(running().length).toBeGreaterThan(3 * PANES.length)

  const asked = performance.now()
  expect(await application.quit()).toBe(0)
  expect(performance.now() - asked).toBeLessThan(LIMIT_MS)
  application = undefined
  // The programs of the panes are gone by now; these two are told to leave, and do it by themselves.
  expect(running().filter((command) => !/daemon\.js|chrom/.test(command))).toEqual([])
  await until('the end of the idle daemon and of the browser', () => running().length === 0)
  expect(existsSync(join(place.data, 'instance.json'))).toBe(false)
  for (const id of PANES) expect(readFileSync(join(place.data, `scrollback/${id}.ans`), 'utf8')).toContain(`said-${id}`)
})
