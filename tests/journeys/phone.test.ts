import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { installScrcpy, makeFilm } from '../phones/android/index.ts'
import { createAndroid } from './support/android.ts'
import { until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, shellPane, workspace } from './support/terminal.ts'

const android = createAndroid()
const journey = createJourney()

const PANE = '[data-pane-id="p1"]'

async function start(): Promise<Page> {
  const panes = [shellPane('t1'), { id: 'p1', agent: 'phone', title: 'Телефон' }]
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState(workspace('w1', journey.place.home, panes)))
  installScrcpy(journey.place.data)
  const { page } = await journey.start({ env: android.adb.env })
  return page
}

const pictureOf = (page: Page) => page.locator(`${PANE} .phone-picture`)

/** The colour in the middle of the picture, once there is one. */
const colourOf = (page: Page) =>
  page.locator(`${PANE} .phone-picture:not([data-empty]) canvas`).evaluateAll((found) => {
    const [canvas] = found as HTMLCanvasElement[]
    // Another thread draws into it: only a copy can be read.
    const copy = new OffscreenCanvas(1, 1).getContext('2d')!
    if (!canvas) return
    copy.drawImage(canvas, canvas.width / 2, canvas.height / 2, 1, 1, 0, 0, 1, 1)
    return [...copy.getImageData(0, 0, 1, 1).data.slice(0, 3)]
  })

/** Nearly: films of different sizes have different rules for their colours. */
const shows = (page: Page, ...wanted: number[]) =>
  until(`the colour ${wanted}`, async () =>
    (await colourOf(page))?.every((part, index) => Math.abs(part - wanted[index]!) < 30),
  )
const showsBlue = (page: Page) => shows(page, 0x33, 0x66, 0x99)

async function middleOf(page: Page) {
  const { x, y, width, height } = (await pictureOf(page).boundingBox())!
  return { x: x + width / 2, y: y + height / 2 }
}

/** Letter by letter, as a Russian keyboard does; the driver knows only an English one. */
async function typeRussian(page: Page, text: string) {
  const session = await page.context().newCDPSession(page)
  for (const key of text) {
    await session.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key })
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', key })
  }
}

/** What the phone was told beside the request for a key frame. */
const told = () => android.phone.control.filter((message) => message !== '11')

// Fields of a message: a place on the picture of 576 × 1280, and its size.
const MIDDLE = '000001200000028002400500'
const NO_BUTTONS = '0000000000000000'

test('the film plays, and hand, wheel and keyboard reach the phone', async () => {
  android.phone.png = await sharp({ create: { width: 108, height: 240, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
  await android.adb.plug(android.phone)
  const page = await start()
  await showsBlue(page)
  const { x, y } = await middleOf(page)

  await page.mouse.move(x, y)
  await page.mouse.down()
  await until('the finger', () => android.phone.touched)
  expect(told()).toEqual([`0200${'0'.repeat(16)}${MIDDLE}ffff${NO_BUTTONS}`])
  await page.mouse.move(x, y - 40, { steps: 4 })
  await page.mouse.move(x, 0)
  await page.mouse.up()
  await until('the lifted finger', () => !android.phone.touched)
  expect(told().at(-1)).toMatch(/^0201.{16}0000012000000000/)

  android.phone.control.length = 0
  await page.mouse.move(x, y)
  await page.mouse.wheel(0, 300)
  await until('the wheel', () => told().length > 0)
  // A wheel's place is in whole pixels of the window.
  expect(told()).toEqual([expect.stringMatching(/^0300000(?:11|12).00000(?:27|28).024005000000e80000000000$/)])

  android.phone.control.length = 0
  await typeRussian(page, 'привет')
  // Letters that come more than a moment apart travel by themselves.
  const typed = () => told().map((message) => Buffer.from(message, 'hex').subarray(14).toString())
  await until('the text', () => typed().join('') === 'привет')
  expect(told()[0]).toMatch(/^0900000000000000000100000/)

  await page.getByRole('button', { name: 'Снимок экрана' }).click()
  await page.getByText('Снимок в буфере обмена и в «Изображения/YeltoCode»').waitFor()
  expect(readdirSync(join(journey.place.home, 'Pictures/YeltoCode'))).toEqual([
    expect.stringMatching(/^phone-.*\.png$/),
  ])
})

test('a pulled cable is told, and the picture comes back by itself', async () => {
  await android.adb.plug(android.phone)
  const page = await start()
  await showsBlue(page)
  await android.adb.unplug(android.phone)
  await page.getByText('«Тестовый телефон»: связь пропала').waitFor()
  android.phone.film = makeFilm({ w: 1280, h: 576, colour: '#cc3322' })
  await android.adb.plug(android.phone)
  await shows(page, 0xcc, 0x33, 0x22)

  const { x, y } = await middleOf(page)
  await page.mouse.move(x, y)
  await page.mouse.down()
  await until('the finger', () => android.phone.touched)
  // Closed by a key, the pane gets no word of the mouse any more.
  await page.locator(`${PANE} [aria-label="Закрыть панель"]`).evaluate((button: HTMLElement) => button.click())
  await until('no finger on the phone', () => !android.phone.touched)
})
