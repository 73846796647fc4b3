import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createPlace, type Place, type RunningApplication, startApplication, until } from './support/application.ts'
import { startDisplay, type TestDisplay } from './support/display.ts'
import { SETTLED, savedState, screenShows, shellPane, workspace } from './support/terminal.ts'

const SCREEN = { width: 1400, height: 900 }
const MARGIN = 16

let display: TestDisplay
let place: Place
let app: RunningApplication

beforeAll(async () => {
  display = await startDisplay(`${SCREEN.width}x${SCREEN.height}x24`)
  place = createPlace()
  place.write('app/settings.json', SETTLED)
  place.write('app/state.json', savedState(workspace('w1', place.home, [shellPane('t1')])))
  app = await startApplication({ place, display: display.name })
  await showTrueFocus(app.page)
  await until('the focus of the main window', () => app.page.evaluate(() => document.hasFocus()))
})

afterAll(async () => {
  await app?.quit()
  place?.remove()
  await display?.close()
})

const post = (text: string, more: object = {}) =>
  app.page.evaluate((notice) => yelto.notifyShow?.({ ...notice, ts: Date.now() }), {
    id: text,
    paneId: 't1',
    title: 'Терминал',
    workspace: 'w1',
    text,
    reason: 'idle',
    sticky: false,
    ...more,
  })

/** Tests drive pages as if all had the focus; here it matters which one has it. */
async function showTrueFocus(page: Page) {
  const session = await page.context().newCDPSession(page)
  for (const enabled of [true, false]) await session.send('Emulation.setFocusEmulationEnabled', { enabled })
}

/** The user turns to another program. */
async function leave(page: Page) {
  const session = await page.context().newCDPSession(page)
  const { windowId } = await session.send('Browser.getWindowForTarget')
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
  await until('the main window without focus', () => page.evaluate(() => !document.hasFocus()))
}

/** Where the cards stand on the screen. */
const corner = (page: Page) =>
  page.evaluate(() => ({ width: innerWidth, right: screenX + innerWidth, bottom: screenY + innerHeight }))

test('a notice reaches the user who is away, never takes the keyboard, and brings the reply to the pane', async () => {
  await screenShows(app.page, 't1', /[$#]$/)
  await post('Тем, кто здесь')
  await leave(app.page)
  await post('Тесты зелёные. Залить?')
  const notice = await app.pageWith('#notify')
  await showTrueFocus(notice)
  await notice.getByText('Тесты зелёные. Залить?').waitFor()
  expect(await notice.getByRole('article').count()).toBe(1)
  await until('the corner of the screen', async () => {
    const { right, bottom } = await corner(notice)
    return right === SCREEN.width - MARGIN && bottom === SCREEN.height - MARGIN
  })
  expect(await notice.evaluate(() => document.hasFocus())).toBe(false)

  await notice.getByTitle('Развернуть: весь ответ и поле ответа').click()
  await until('the keyboard', () =>
    notice.evaluate(() => document.activeElement?.tagName === 'TEXTAREA' && document.hasFocus()),
  )
  await notice.keyboard.insertText('echo $((40+2)) да')
  await notice.keyboard.press('Enter')
  await screenShows(app.page, 't1', '42 да')
  await until('the way out of sight', async () => (await corner(notice)).right < 0)
})

test('the cards are as wide as the settings allow', async () => {
  await app.page.evaluate(() => yelto.settingsSave?.({ notifyWidth: 5000 }))
  await post('Широкая', { force: true })
  const notice = await app.pageWith('#notify')
  await until('a width of 900', async () => (await corner(notice)).width === 900)
})
