import { beforeEach, expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { createJourney } from './support/journey.ts'
import { until, windowGone } from './support/application.ts'
import { onScreen, showTrueFocus } from './support/screen.ts'
import { SETTLED, savedState, screenOf, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

const journey = createJourney()
beforeEach(() => {
  journey.place.write('app/settings.json', { ...SETTLED, scaleOnShrink: false })
  journey.place.write(
    'app/state.json',
    savedState(
      workspace('w1', journey.place.home, ['a1', 'a2'].map((id) => ({ ...shellPane(id), title: `pan ${id}` }))),
      workspace('w2', journey.place.home, ['b1', 'b2'].map((id) => ({ ...shellPane(id), title: `pan ${id}` }))),
      workspace('w3', journey.place.home, ['c1', 'c2'].map((id) => ({ ...shellPane(id), title: `pan ${id}` }))),
    ),
  )
})
const x = (...args: string[]) => onScreen(journey.display, 'xdotool', ...args)
const type = (text: string) => x('type', '--delay', '20', text)
const key = (combo: string) => x('key', combo)

async function palette(page: Page, query: string) {
  await key('ctrl+k')
  await page.getByRole('combobox', { name: 'Поиск' }).waitFor()
  await type(query)
  await new Promise((r) => setTimeout(r, 300))
  await key('Return')
}
const pause = (ms = 700) => new Promise((r) => setTimeout(r, ms))

test('trial', async () => {
  const { page, pageWith } = await journey.start()
  await screenShows(page, 'a1', /[$#]$/)
  await page.evaluate(() => yelto.popoutWorkspace('w2'))
  const own = await pageWith('popout=w2')
  await screenShows(own, 'b1', /[$#]$/)
  await screenShows(own, 'b2', /[$#]$/)
  for (const one of [page, own]) await showTrueFocus(one)
  const out: string[] = []
  const where = async (mark: string) => {
    await type(mark)
    await pause()
    const found: string[] = []
    for (const id of ['a1', 'a2', 'b1', 'b2', 'c1', 'c2']) {
      for (const [name, one] of [['main', page], ['own', own]] as const) {
        if (one.isClosed()) continue
        const text = await screenOf(one, id).catch(() => '')
        if (text?.includes(mark)) found.push(`${name}:${id}`)
      }
    }
    const focus = await Promise.all([page, own].map((one) => one.isClosed() ? 'closed' : one.evaluate(() => `${document.hasFocus()} ${document.activeElement?.closest('[data-pane-id]')?.getAttribute('data-pane-id') ?? document.activeElement?.tagName}`)))
    out.push(`${mark} -> ${found.join(' ')} | ${await x('getactivewindow', 'getwindowname')} | ${focus}`)
    console.log(out.at(-1))
  }
  await pause()
  await where('INIT')
  // back to the main window
  await palette(own, 'pan a2')
  await pause()
  await where('GOA2')
  await palette(page, 'pan b1')
  await pause()
  await where('GOB1')
  await palette(own, 'w3')
  await pause()
  await where('GOWSC')
  await palette(page, 'w2')
  await pause()
  await where('GOWSB')
  console.log('main title', await page.locator('.title-place').first().textContent())
  await palette(own, 'pan a1')
  await pause()
  await where('GOA1')
  await palette(page, 'pan b2')
  await pause()
  await where('GOB2')
  await key('ctrl+alt+o')
  await pause(2500)
  await where('DOCKED')
  console.log('main title', await page.locator('.title-place').first().textContent(), own.isClosed())
  await key('ctrl+alt+o')
  await pause(3000)
  await type('POPPED')
  const again = await pageWith('popout=w2')
  console.log('popped', await screenOf(again, 'b2'))
  // return from the placeholder
  await page.bringToFront()
  await page.getByRole('button', { name: 'Вернуть в это окно' }).last().click()
  await pause(2500)
  await where('BACK')
})
