import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { attachTo, until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

const PANES = Array.from({ length: 10 }, (_, place) => `t${place}`)
/** The user shuts the computer down: nothing may hold it up. Far more than it takes, for a machine that is busy. */
const LIMIT_MS = 15_000

const journey = createJourney()

beforeEach(async () => {
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState(workspace('w1', journey.place.home, PANES.map(shellPane))))
})

/** Every process that was started with the test's data folder, and so by the application or one of its own. */
function running(): string[] {
  return readdirSync('/proc').flatMap((pid) => {
    try {
      const environment = readFileSync(`/proc/${pid}/environ`, 'utf8')
      return environment.includes(journey.place.data)
        ? [readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')]
        : []
    } catch {
      return [] // no process, or one that has just ended
    }
  })
}

test('a service that cannot start keeps nothing else from working', async () => {
  // No place for its coordinates.
  mkdirSync(join(journey.place.data, 'control.json'))
  await journey.start()
  await screenShows(journey.application.page, 't0', /[$#]$/)
  await typeLine(journey.application.page, 't0', 'echo wor"ks"')
  await screenShows(journey.application.page, 't0', /^works$/m)
  await until('the failure in the log', () => journey.application.log().includes('control-сервер не запустился:'))
  expect(await journey.application.quit()).toBe(0)
})

test('ten busy panes are saved and ended within the time that quitting has, and nothing is left', async () => {
  await journey.start()
  const { page } = journey.application
  for (const id of PANES) {
    await screenShows(page, id, /[$#]$/)
    await typeLine(page, id, `setsid sleep 4242 & echo sa"id-${id}"; sleep 4242`)
  }
  for (const id of PANES) await screenShows(page, id, `said-${id}`)
  expect(running().length).toBeGreaterThan(3 * PANES.length)
  // None is called "node", which agents end to free a port. By the paths a new start finds the files in use.
  const scripts = running().flatMap(
    (command) => /^(\S+) \S+\/dist\/(\w+\.js) +$/.exec(command)?.slice(1).join(' ') ?? [],
  )
  expect(scripts.toSorted()).toEqual(['YeltoCode daemon.js', 'YeltoCode main.js'])

  const asked = performance.now()
  expect(await journey.application.quit()).toBe(0)
  expect(performance.now() - asked).toBeLessThan(LIMIT_MS)
  // The programs of the panes are gone by now; these two are told to leave, and do it by themselves.
  expect(running().filter((command) => !/daemon\.js|chrom/.test(command))).toEqual([])
  await until('the end of the idle daemon and of the browser', () => running().length === 0)
  expect(existsSync(join(journey.place.data, 'instance.json'))).toBe(false)
  for (const id of PANES)
    expect(readFileSync(join(journey.place.data, `scrollback/${id}.ans`), 'utf8')).toContain(`said-${id}`)
})

test.each([
  ['too long for a socket', 'x'.repeat(110), true],
  ['missing', 'gone', false],
])('starts with a TMPDIR that is %s, and hands the test port to no program', async (_what, name, exists) => {
  const TMPDIR = join(journey.place.home, name)
  if (exists) mkdirSync(TMPDIR)
  const { page, log } = await journey.start({ env: { TMPDIR } })
  await screenShows(page, 't0', /[$#]$/)
  await typeLine(page, 't0', 'echo "port=[$YELTO_TEST_PORT]"')
  await screenShows(page, 't0', 'port=[]')
  expect(log()).toContain('включён YELTO_TEST_PORT')
})

test('the user is told when terminals have to run without the daemon', async () => {
  // No place for its socket.
  mkdirSync(join(journey.place.data, 'ptyd.sock'))
  const { page, port } = await journey.start()
  await screenShows(page, 't0', /[$#]$/)
  const told = await attachTo(port, 'the warning', (each) =>
    each
      .getByText('без pty-демона')
      .isVisible()
      .catch(() => false),
  )
  await told.browser.close()
})
