import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { type RunningApplication, reloadAtWork, until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, screenOf, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

const SEPARATOR = '─── история прошлой сессии выше · перезапуск ───'

const journey = createJourney()

beforeEach(() => {
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write(
    'app/state.json',
    savedState(workspace('w1', journey.place.home, [shellPane('t1'), shellPane('t2')])),
  )
})

const start = async () => {
  await journey.start()
  await screenShows(journey.application.page, 't1', /[$#]$/)
  return journey.application
}

/** The number of the shell that runs in the pane. */
async function shellOf({ page }: RunningApplication, paneId: string) {
  const mark = `pid${Math.random().toString(36).slice(2)}`
  await typeLine(page, paneId, `echo ${mark}:$$`)
  const screen = await screenShows(page, paneId, new RegExp(`${mark}:\\d+\\n[^]*[$#]$`))
  return screen.match(new RegExp(`${mark}:(\\d+)`))?.[1]
}

test('a shell outlives the reload of its window and the death of the application, whatever it has printed', async () => {
  const first = await start()
  const pid = await shellOf(first, 't1')
  const before = await screenOf(first.page, 't1')
  await reloadAtWork(first.page)
  await first.page.locator('[data-pane-id="t1"] .xterm').waitFor()
  // Its view may draw it in another size for a moment.
  await expect.poll(() => screenOf(first.page, 't1')).toBe(before)
  expect(await shellOf(first, 't1')).toBe(pid)

  // This asks for endless work, also from the next start, which reads it again.
  await typeLine(first.page, 't1', String.raw`printf 'x\033[2147483647%s' S T L M I Z b; echo; echo pas"sed"`)
  await screenShows(first.page, 't1', /^passed$/m)
  await first.crash()
  const second = await start()
  expect(second.log()).toMatch(/усыновлены живые сессии: .*t1/)
  await screenShows(second.page, 't1', /^passed$/m)
  expect(await shellOf(second, 't1')).toBe(pid)
})

test('histories stand above the new prompt once, however often the application starts', async () => {
  for (let run = 1; run <= 3; run++) {
    const { page } = await start()
    await typeLine(page, 't1', `seq -f 'run${run}-%g' 40`)
    await screenShows(page, 't1', new RegExp(`^run${run}-40$`, 'm'))
    expect(await journey.application.quit()).toBe(0)
  }
  const saved = readFileSync(join(journey.place.data, 'scrollback/t1.ans'), 'utf8')
  for (const run of [1, 2, 3]) expect(saved.split(`run${run}-7\r\n`)).toHaveLength(2)
  expect(saved.split(SEPARATOR)).toHaveLength(3)
})

test('a flood loses no line through reloads of the page; when the daemon dies, its panes say so and start anew', async () => {
  const { page } = await start()
  await typeLine(page, 't1', 'seq 300000; echo do"ne"')
  for (let i = 0; i < 3; i++) {
    await page.waitForTimeout(300)
    await reloadAtWork(page)
    await page.locator('[data-pane-id="t1"] .xterm').waitFor()
  }
  const screen = await screenShows(page, 't1', /^done$/m, 60_000)
  const numbers = screen.match(/^\d+$/gm)?.map(Number) ?? []
  expect(numbers.length).toBeGreaterThan(1900)
  expect(numbers).toEqual(numbers.map((_, i) => 300_000 - numbers.length + 1 + i))

  const { pid } = JSON.parse(readFileSync(join(journey.place.data, 'ptyd.json'), 'utf8'))
  process.kill(pid, 'SIGKILL')
  await until('the end of the program', async () => !(await page.evaluate(() => yelto.ptyHas('t1'))))
  await page.locator('[data-pane-id="t1"] .terminal-exit-text').waitFor()
  await page.locator('[data-pane-id="t1"] .xterm-helper-textarea').focus()
  await page.keyboard.type('echo ba"ck"')
  await page.keyboard.press('Enter')
  await screenShows(page, 't1', /^back$/m)
})
