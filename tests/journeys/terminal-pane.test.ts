import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { createPlace, type Place, type RunningApplication, startApplication, until } from './support/application.ts'
import { startDisplay, type TestDisplay } from './support/display.ts'
import { SETTLED, savedState, screenOf, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

// What a user does in a pane, with a real shell, the real clipboard and real files.

let display: TestDisplay
let place: Place
let application: RunningApplication
let page: Page

beforeAll(async () => {
  display = await startDisplay()
})
afterAll(() => display.close())
beforeEach(async () => {
  place = createPlace()
  place.write('app/settings.json', SETTLED)
  place.write('app/state.json', savedState(workspace('w1', place.home, [shellPane('t1'), shellPane('t2')])))
  application = await startApplication({ place, display: display.name })
  page = application.page
  for (const id of ['t1', 't2']) await screenShows(page, id, /[$#]$/)
})
afterEach(async () => {
  await application?.quit()
  place.remove()
})

const file = (name: string) => join(place.home, name)
const textOf = (name: string) => (existsSync(file(name)) ? readFileSync(file(name), 'utf8') : '')

test('what is pasted and dropped arrives as text, and runs nothing', async () => {
  await page.evaluate(() => yelto.clipboardWrite?.('a\n\x1b[201~ b'))
  await typeLine(page, 't1', `printf '\\e[?2004h'; stty raw -echo; echo REA""DY; head -c 24 > pasted; stty sane`)
  await screenShows(page, 't1', 'READY')
  await page.keyboard.down('Control')
  await page.keyboard.down('KeyV')
  await page.keyboard.down('KeyV')
  await page.keyboard.up('KeyV')
  await page.keyboard.up('Control')
  await page.waitForTimeout(300)
  await page.keyboard.type('.....')
  await until('the paste', () => textOf('pasted').length === 24)
  expect(textOf('pasted')).toBe('\x1b[200~a\r[201~ b\x1b[201~.....'.slice(0, 24))
  await page.keyboard.press('Control+KeyC')

  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(20, 10)
    canvas.getContext('2d')?.fillRect(0, 0, 20, 10)
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob() })])
  })
  await page.keyboard.type('echo pic-')
  await page.keyboard.press('Control+KeyV')
  const picture = (await screenShows(page, 't1', /pic-\S+\.png/)).match(/pic-(\S+\.png)/)?.[1]
  expect(readFileSync(picture ?? '').subarray(1, 4).toString()).toBe('PNG')
  await page.keyboard.press('Control+KeyC')

  const name = 'x $(touch pwned) y.txt'
  writeFileSync(file(name), '')
  await page.keyboard.type('ls -l ')
  const { x, y } = (await page.locator('[data-pane-id="t1"] .xterm-screen').boundingBox()) ?? { x: 0, y: 0 }
  const session = await page.context().newCDPSession(page)
  const data = { items: [], files: [file(name)], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: x + 50, y: y + 50, data })
  }
  await screenShows(page, 't1', 'y.txt')
  await page.keyboard.press('Enter')
  await screenShows(page, 't1', /^-rw.*x \$\(touch pwned\) y\.txt$/m)
  expect(existsSync(file('pwned'))).toBe(false)
})
