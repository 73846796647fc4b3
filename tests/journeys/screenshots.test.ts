import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { Locator, Page } from 'playwright-core'
import sharp from 'sharp'
import { beforeAll, expect, test } from 'vitest'
import { connectX } from '../../src/desktop/protocol/x11.ts'
import { until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { drawn, onScreen, untilTypable } from './support/screen.ts'
import { SETTLED, savedState, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

const GET_IMAGE = 73
/** Well before a forgotten session ends by itself. */
const GONE_MS = 15_000
const ASK_AGAIN_MS = 500

interface Region {
  x: number
  y: number
  width: number
  height: number
}

const journey = createJourney({ screen: '1400x900', secondScreen: '800x600', shared: true })
const xdotool = (...args: (string | number)[]) => onScreen(journey.display, 'xdotool', ...args.map(String))

let other: { window: string }

beforeAll(async () => {
  journey.place.write('app/settings.json', SETTLED)
  const panes = [{ id: 'a1', agent: 'codex', title: 'Агент' }, shellPane('t1')]
  journey.place.write('app/state.json', savedState(workspace('w1', journey.agents.project, panes)))
  const { page } = await journey.start({ env: journey.agents.env })
  await screenShows(page, 'a1', '›')
  await screenShows(page, 't1', /\$$/)
  const env = { ...process.env, DISPLAY: journey.display }
  // Over both displays, with its text.
  const text = 'another program, and more of its text on the second display\n'.repeat(8)
  const program = spawn('xmessage', ['-geometry', '600x300+1100+100', text], { env })
  const window = await xdotool('search', '--sync', '--onlyvisible', '--class', 'xmessage')
  await xdotool('windowfocus', '--sync', window)
  other = { window: await xdotool('getwindowfocus') }
  return () => void program.kill()
})

const isShown = async (page: Page) => (await page.evaluate(() => screenX)) >= 0

const pressKey = () => xdotool('key', 'ctrl+shift+4')

/** Asks for a screenshot, and answers the overlay of the first display once it can be used. */
async function takeScreenshot(ask: () => Promise<unknown> = pressKey): Promise<Page> {
  await ask()
  const page = await journey.application.pageWith('#shot=0')
  await until('the frozen screen', async () => {
    if (await isShown(page)) return true
    // A busy machine may take longer to capture its screen than the user would wait: he asks again.
    await ask()
    await sleep(ASK_AGAIN_MS)
  })
  return page
}

const drag = ({ x, y, width, height }: Region) =>
  xdotool(
    'mousemove',
    x,
    y,
    'mousedown',
    1,
    'mousemove',
    x + 9,
    y + 9,
    'mousemove',
    x + width,
    y + height,
    'mouseup',
    1,
  )

async function click(place: Locator) {
  const { x, y, width, height } = (await place.boundingBox())!
  await xdotool('mousemove', x + width / 2, y + height / 2, 'click', 1)
}

/** Presses the button that ends the session, and again when a busy machine could not read the region in time. */
async function finish(page: Page, name: string) {
  const button = page.getByRole('button', { name })
  await click(button)
  await until('the screen as it was', async () => {
    if (!(await isShown(page))) return true
    if (await page.getByText('нажми ещё раз').isVisible()) {
      await button.evaluateAll(([found]) => (found as HTMLElement | undefined)?.click())
    }
  })
}

/** What stands on the screen, three bytes a pixel. */
async function screenPixels({ x: left, y: top, width, height }: Region): Promise<Buffer> {
  const x = await connectX(journey.display)
  const image = await x.ask(GET_IMAGE, [x.root, left | (top << 16), width | (height << 16), -1], 2)
  x.close()
  const bgrx = image.subarray(32)
  return Buffer.from(
    Array.from({ length: width * height * 3 }, (_, at) => bgrx[Math.floor(at / 3) * 4 + 2 - (at % 3)]!),
  )
}

/** Another program draws its text some time after its window has come, or an overlay has left that part of it. */
async function untilDrawn(...regions: Region[]) {
  for (const region of regions) {
    await until('the text of the other program', async () => {
      const pixels = await screenPixels(region)
      return pixels.some((byte) => byte !== pixels[0])
    })
  }
}

const pixelsOf = (file: string | Buffer) => sharp(file).removeAlpha().raw().toBuffer()

/** Nothing while there is no picture on it. */
async function clipboardPicture(): Promise<Buffer | undefined> {
  const options = { env: { ...process.env, DISPLAY: journey.display }, encoding: 'buffer', maxBuffer: 2 ** 24 } as const
  const args = ['-selection', 'clipboard', '-t', 'image/png', '-o']
  const read = await promisify(execFile)('xclip', args, options).catch(() => undefined)
  return read && pixelsOf(read.stdout)
}

/** Whether the picture shows exactly what stood in the region; `marks` are left out. */
function differingPixels(one: Buffer, other: Buffer, width: number, marks: Region[] = []): number {
  expect(one.length).toBe(other.length)
  let count = 0
  for (let at = 0; at < one.length; at += 3) {
    const [x, y] = [(at / 3) % width, Math.floor(at / 3 / width)]
    if (marks.some((m) => x >= m.x && x < m.x + m.width && y >= m.y && y < m.y + m.height)) continue
    if (one.compare(other, at, at + 3, at, at + 3) !== 0) count++
  }
  return count
}

/** The prompt that holds the text, once the agent has it with its Enter. */
const promptWith = (part: string): Promise<string> =>
  until('the prompt', () => {
    // The application runs the program for itself too.
    const inputs = journey.agents.runs('codex').map((run) => run.input().map(({ data }) => data))
    const prompts = inputs.flatMap((pieces) => pieces.join('').match(/Скриншот: [^\x1b]*(?=\x1b\[201~\r)/g) ?? [])
    return prompts.find((prompt) => prompt.includes(part))
  })
const fileIn = (text: string): string => /\/\S+\.png/.exec(text)![0]

test('what is marked over another program reaches the agent, exact to the pixel and with its marks', async () => {
  // Inside the other program: only its picture stands still whatever the application is doing.
  const region = { x: 1150, y: 130, width: 200, height: 150 }
  await untilDrawn(region)
  const before = await screenPixels(region)
  const page = await takeScreenshot()
  await drag(region)
  await click(page.getByRole('button', { name: 'стрелка' }))
  await drag({ x: 1170, y: 150, width: 60, height: 20 })
  await click(page.getByRole('button', { name: 'пин' }))
  await xdotool('mousemove', 1250, 230, 'click', 1)
  // The driver's text is faster than the X server's click.
  await page.locator('.shot-note:focus, .shot-note :focus').waitFor()
  await page.keyboard.insertText('кривая кнопка')
  await xdotool('key', 'Return')
  // The only other pane is a shell, which would run the text: nothing is left to choose.
  await finish(page, 'В агента')

  const prompt = await promptWith('- [1] x=0.50 y=0.67 — кривая кнопка')
  expect(prompt).toMatch(/^Скриншот: \S+\.png\nКадр 200×150\.\n/)
  expect(prompt).toContain('почини их.')
  const arrow = { x: 10, y: 10, width: 80, height: 40 }
  const pin = { x: 84, y: 84, width: 32, height: 32 }
  const picture = await pixelsOf(fileIn(prompt))
  expect(differingPixels(before, picture, region.width, [arrow, pin])).toBe(0)
  expect(differingPixels(before, picture, region.width)).toBeGreaterThan(500)
  // The user is back where he was.
  await expect.poll(() => xdotool('getwindowfocus')).toBe(other.window)
})

test('a region over two displays of different size becomes one picture', async () => {
  const region = { x: 1250, y: 130, width: 300, height: 150 }
  await untilDrawn({ ...region, width: 150 }, { ...region, x: 1400, width: 150 })
  const before = await screenPixels(region)
  const page = await takeScreenshot()
  const second = await journey.application.pageWith('#shot=1')
  await expect.poll(() => second.evaluate(() => [screenX, innerWidth, innerHeight])).toEqual([1400, 800, 600])
  await drag(region)
  // Both overlays show the selection, and one has the tools.
  await second.locator('.shot-outline').waitFor()
  await finish(page, 'Копировать')
  const copied = await until('the picture on the clipboard', () => clipboardPicture())
  expect(differingPixels(before, copied, region.width)).toBe(0)
})

test('secrets on the screen are masked in the picture and stay out of the prompt', async () => {
  const secrets = [
    'export KEY=sk-ant-api03-Zk3vQ9xLm2Rt7WbYp4Hn8Js5Dc1Ge6Fa',
    'карта 4111 1111 1111 1111',
    '-----BEGIN RSA PRIVATE KEY-----',
    'MIIEpAIBAAKCAQEA7bq3Xv1yT9QmKf0sZ8rLw2nPcVbHdJxEo5GiUa6RtYk4MhNL',
    'q8Wz1DsFgHjKlPoIuYtReWqAsDfGhJkLzXcVbNm1234567890QwErTyUiOpAsDfG',
    '-----END RSA PRIVATE KEY-----',
    'обычная строка',
  ]
  const { page: main } = journey.application
  writeFileSync(join(journey.agents.project, 'notes'), `${secrets.join('\n')}\n`)
  await typeLine(main, 't1', 'clear; cat notes')
  await main.locator('[data-pane-id="t1"] .xterm-rows').getByText('обычная строка').first().waitFor()
  await drawn(main)
  const pane = (await main.locator('[data-pane-id="t1"]').boundingBox())!
  const left = await main.evaluate(() => ({ x: screenX, y: screenY }))

  const page = await takeScreenshot()
  await drag({ x: left.x + pane.x + 10, y: left.y + pane.y + 30, width: 640, height: 180 })
  await page.getByText('Замазал возможные секреты').waitFor()
  await xdotool('key', 'Return')
  await page.getByText('сначала проверьте замазанные секреты').waitFor()
  await click(page.getByRole('button', { name: 'Ок', exact: true }))
  await finish(page, 'В агента')

  const prompt = await promptWith('обычная строка')
  const file = fileIn(prompt)
  const seen = await onScreen(journey.display, 'env', 'OMP_THREAD_LIMIT=1', 'tesseract', file, '-', '-l', 'rus+eng')
  expect(seen).toContain('обычная строка')
  // The file is named after the time, which may hold any of the digits.
  for (const text of [prompt.replace(file, ''), seen]) {
    for (const part of ['sk-ant', 'Zk3v', '4111', 'MII', 'RtYk', 'FgHjK', '345678']) expect(text).not.toContain(part)
  }
})

test('Escape leads out step by step, and also while another program has the keyboard', async () => {
  const gone = (page: Page) =>
    until('the screen as it was', async () => (await page.evaluate(() => screenX)) < 0, GONE_MS)
  const page = await takeScreenshot()
  await drag({ x: 200, y: 200, width: 100, height: 100 })
  // Until the main process has heard of the drag, Escape is its own and ends everything. It tells the other display.
  await (await journey.application.pageWith('#shot=1')).locator('.shot-outline').waitFor()
  await xdotool('key', 'Escape')
  await page.getByText('Выделите область').waitFor()
  await xdotool('key', 'Escape')
  await gone(page)

  // A second start asks for one too, and leaves the main window where it is.
  await takeScreenshot(() => once(journey.launch({ env: journey.agents.env, args: ['--shot'] }).child, 'exit'))
  await untilTypable(page)
  await xdotool('windowfocus', '--sync', other.window)
  await until('the overlay without it', () => page.evaluate(() => !document.hasFocus()))
  // The answer comes after the main process has heard of that, and taken Escape for itself.
  await page.evaluate(() => yelto.agentStatuses())
  await xdotool('key', 'Escape')
  await gone(page)
})

test('the settings tell whether the key reaches the application, and it goes on working', async () => {
  const { page } = journey.application
  await page.evaluate(() => {
    const press = { code: 'Comma', key: ',', ctrlKey: true, bubbles: true, cancelable: true }
    document.body.dispatchEvent(new KeyboardEvent('keydown', press))
  })
  await page.getByRole('searchbox').fill('хоткеи')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Проверить' }).click()
  await page.getByText('Нажмите комбинацию').waitFor()
  await until('the answer', async () => {
    await xdotool('key', 'ctrl+shift+4')
    return page.getByText('Работает: нажатие дошло до приложения.').isVisible()
  })
  await takeScreenshot()
  await xdotool('key', 'Escape')
})
