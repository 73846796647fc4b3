import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { main as FakeMain } from './terminal-widget/fake-main.ts'
import { LIMIT, print, programStarts, startBrowser } from './terminal-widget/in-browser.ts'

// What a user does with a terminal's output and with the input boxes that agent programs draw, in a real page.

declare const main: typeof FakeMain
declare const show: (change: object) => void

let browser: Awaited<ReturnType<typeof startBrowser>>
let page: Page

beforeAll(async () => {
  browser = await startBrowser()
})
afterAll(() => browser?.close())
beforeEach(() => page?.close())

async function open(agent: string, customCommand?: string): Promise<void> {
  page = await browser.open()
  await page.evaluate(
    ([agent, customCommand]) => {
      const opened: string[] = []
      Object.assign(yelto, {
        opened,
        pathResolve: async (text: string, cwd: string) => ({
          exists: text === 'src/main.ts',
          isDir: false,
          path: `${cwd}/${text}`,
        }),
        openExternal: (url: string) => opened.push(url),
      })
      show({ pane: { id: 'p1', title: 'Агент', agent, customCommand } })
    },
    [agent, customCommand],
  )
  await programStarts(page)
}

/** The middle of a cell; a half lies on its right edge. */
async function cell(row: number, col: number) {
  return page.evaluate(
    ([row, col]) => {
      const { left, top, width, height } = document.querySelector('.xterm-screen')!.getBoundingClientRect()
      const { cols = 1, rows = 1 } = main.spawned[0] ?? {}
      const [c, r] = main.resized.at(-1)?.split('x').map(Number) ?? [cols, rows]
      return { x: left + (width / c!) * (col + 0.5), y: top + (height / r!) * (row + 0.5) }
    },
    [row, col] as const,
  )
}

async function select(row: number, from: number, to: number): Promise<void> {
  const a = await cell(row, from - 0.4)
  const b = await cell(row, to - 0.6)
  await page.mouse.move(a.x, a.y)
  await page.mouse.down()
  await page.mouse.move(b.x, b.y, { steps: 2 })
  await page.mouse.up()
}

/** Until the program hears of its new size. */
async function showIn(width: number): Promise<void> {
  const resizes = () => page.evaluate(() => main.resized.length)
  const before = await resizes()
  await page.evaluate((width) => show({ width }), width)
  await expect.poll(resizes, LIMIT).toBeGreaterThan(before)
}

const expectTyped = async (text: string) => {
  await expect.poll(() => page.evaluate(() => main.input.join('')), LIMIT).toBe(text)
  await page.evaluate(() => main.input.splice(0))
}

const left = (n: number) => '\x1b[D'.repeat(n)
const erase = (n: number) => '\x7f'.repeat(n)

const rule = '─'.repeat(60)
const SCREENS = [
  ['claude', undefined, `${rule}\r\n❯ fix the old parser\r\n${rule}\r\n  ? for shortcuts\x1b[2;21H`, 1, 2],
  ['codex', undefined, '• Done\r\n› fix the old parser\r\n\r\n  gpt-5 high · 92% context left\x1b[2;21H', 1, 2],
  [
    'custom',
    'opencode',
    `  ┃\r\n  ┃  fix the old parser\r\n  ┃\r\n  ┃  Build\r\n  ╹${'▀'.repeat(50)}\r\n\x1b[2;24H`,
    1,
    5,
  ],
] as const

test.each(SCREENS)('%s %s: its input box is edited like a text field', async (agent, command, screen, row, at) => {
  await open(agent, command)
  await print(page, `\x1b[2J\x1b[H${screen}`)
  const end = 'fix the old parser'.length
  // "old " is selected and cut.
  await select(row, at + 8, at + 12)
  await page.keyboard.press('Control+KeyX')
  await expectTyped(left(end - 12) + erase(4))
  expect(await page.evaluate(() => main.clipboard)).toBe('old ')
  // Typing replaces what is selected.
  await select(row, at + 4, at + 7)
  await page.keyboard.type('a')
  await expectTyped(`${left(end - 7) + erase(3)}a`)
  // A click moves the cursor.
  const start = await cell(row, at - 0.4 + 0.5)
  await page.mouse.click(start.x, start.y)
  await expectTyped(left(end))
})

test('a selection keeps its text in another width', async () => {
  await open('shell')
  await print(page, `${'long '.repeat(60)}\r\nchosen words\r\n$ `)
  const wrapped = await page.evaluate(() => Math.ceil(300 / main.spawned[0]!.cols!))
  await select(wrapped, 0, 6)
  await showIn(500)
  await page.keyboard.press('Control+KeyC')
  await expect.poll(() => page.evaluate(() => main.clipboard), LIMIT).toBe('chosen')
})

test('a selection ends when the program draws other text in its place after a resize', async () => {
  await open('claude')
  const draw = (text: string) => print(page, `\x1b[?1049h\x1b[2J\x1b[H\r\n${text}`)
  await draw('chosen words')
  await select(1, 0, 6)
  await showIn(500)
  const copied = async () => {
    await page.evaluate(() => {
      main.clipboard = ''
    })
    await page.keyboard.press('Control+Shift+KeyC')
    return page.evaluate(() => main.clipboard)
  }
  expect(await copied()).toBe('chosen')
  await select(1, 0, 6)
  await showIn(700)
  await draw('others are here')
  await expect.poll(copied, LIMIT).toBe('')
})

test('a path that exists is a link with a menu; a marked link to another host asks', async () => {
  await open('shell')
  await print(page, 'src/main.ts:12 src/none.ts\r\n\x1b]8;;https://example.org/x\x07github.com\x1b]8;;\x07\r\n$ ')
  const none = await cell(0, 18)
  await page.mouse.move(none.x, none.y)
  await page.waitForTimeout(300)
  expect(await page.locator('.xterm-cursor-pointer').count()).toBe(0)
  const path = await cell(0, 3)
  await page.mouse.move(path.x, path.y)
  await page.locator('.xterm-cursor-pointer').waitFor()
  await page.mouse.click(path.x, path.y)
  const items = page.getByRole('menuitem')
  await items.first().waitFor()
  expect(await items.allTextContents()).toEqual([
    '📝 Открыть в редакторе, строка 12',
    '📄 Открыть файл',
    '🗂 Показать в папке',
    '📋 Копировать путь',
  ])
  await items.last().click()
  await expect.poll(() => page.evaluate(() => main.clipboard), LIMIT).toBe('/work/src/main.ts')

  const marked = await cell(1, 3)
  await page.mouse.move(marked.x, marked.y)
  await page.locator('.xterm-cursor-pointer').waitFor()
  await page.mouse.click(marked.x, marked.y)
  const question = page.getByRole('alertdialog')
  await question.waitFor()
  expect(await question.textContent()).toContain('Ссылка в выводе ведёт на другой адрес:\nhttps://example.org/x')
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })
  expect(await page.evaluate(() => (yelto as unknown as { opened: string[] }).opened)).toEqual([])
})

test('a picture in the output fits its box, and a press shows its own file', async () => {
  await open('claude')
  const file = await page.evaluate(() => {
    const canvas = document.createElement('canvas')
    canvas.width = 400
    canvas.height = 200
    const pen = canvas.getContext('2d')!
    pen.fillStyle = '#f00'
    pen.fillRect(0, 0, 400, 200)
    return canvas.toDataURL('image/png').split(',')[1]!
  })
  const size = Buffer.from(file, 'base64').length
  // What the terminal parses in steps must not part the picture from its box.
  const before = `${'x'.repeat(30)}\r\n`.repeat(12) + '\x1b[?25h'.repeat(15)
  await print(page, `${before}\x1b[2;1H\x1b]1337;File=inline=1;size=${size};width=20;height=20:${file}\x07`)
  const isDrawn = (canvas: HTMLCanvasElement) =>
    canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height).data.some(Boolean)
  await expect.poll(() => page.locator('canvas.xterm-image-layer').evaluate(isDrawn), LIMIT).toBe(true)
  // Below the picture, which is flatter than its box.
  await select(10, 30, 0)
  await page.keyboard.press('Control+KeyC')
  await expect.poll(() => page.evaluate(() => main.clipboard), LIMIT).toBe(' '.repeat(20) + 'x'.repeat(10))
  const inside = await cell(2, 10)
  await page.mouse.click(inside.x, inside.y)
  const shown = page.locator('.lightbox img')
  await shown.waitFor()
  expect(await shown.getAttribute('src')).toBe(`data:image/png;base64,${file}`)
  await page.keyboard.press('Escape')
  await shown.waitFor({ state: 'detached' })
})
