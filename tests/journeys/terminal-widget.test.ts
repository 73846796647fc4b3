import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { drawn } from './support/screen.ts'
import type { main as FakeMain } from './terminal-widget/fake-main.ts'
import { LIMIT, print, programStarts, startBrowser } from './terminal-widget/in-browser.ts'

// The terminal with its real widget in a real page; the main process is played inside the page. These journeys also
// fail when a new version of the widget no longer has inside what the terminal reaches for.

declare const main: typeof FakeMain
declare const show: (change: object) => void

let browser: Awaited<ReturnType<typeof startBrowser>>
let page: Page
const failures: string[] = []

beforeAll(async () => {
  browser = await startBrowser()
})
afterAll(() => browser?.close())

beforeEach(async () => {
  await page?.close()
  failures.length = 0
  page = await browser.open()
  page.on('pageerror', (error) => failures.push(error.message))
  await page.evaluate(() => show({}))
  await programStarts(page)
  await print(page, '$ ')
})

const typed = () => page.evaluate(() => main.input.splice(0).join(''))
const expectTyped = async (text: string) => {
  await expect.poll(() => page.evaluate(() => main.input.join('')), LIMIT).toBe(text)
  await page.waitForTimeout(50)
  expect(await typed()).toBe(text)
}

/**
 * Keys of a Russian keyboard: modifiers (1 Alt, 2 Ctrl, 8 Shift), place, character, the browser's number, and what
 * other terminals send for them.
 */
const RUSSIAN_KEYS: [number, string, string, number, string][] = [
  [0, 'KeyC', 'с', 67, 'с'],
  [8, 'KeyC', 'С', 67, 'С'],
  [2, 'KeyC', 'с', 67, '\x03'],
  [2, 'KeyW', 'ц', 87, '\x17'],
  [2, 'KeyT', 'е', 84, '\x14'],
  [2, 'KeyN', 'т', 78, '\x0e'],
  [2, 'BracketLeft', 'х', 219, '\x1b'],
  [2, 'BracketRight', 'ъ', 221, '\x1d'],
  [2, 'Backquote', 'ё', 192, '\x00'],
  [2, 'Backslash', '\\', 220, '\x1c'],
  [2, 'Digit2', '2', 50, '\x00'],
  [2, 'Digit7', '7', 55, '\x1f'],
  [2, 'Digit9', '9', 57, '9'],
  [10, 'KeyZ', 'Я', 90, '\x1a'],
  [10, 'Minus', '_', 189, '\x1f'],
  [10, 'Slash', ',', 191, ','],
  [3, 'KeyE', 'у', 69, '\x1b\x05'],
  [3, 'BracketRight', 'ъ', 221, '\x1b\x1d'],
  [1, 'KeyB', 'и', 66, '\x1bb'],
  [1, 'ArrowLeft', 'ArrowLeft', 37, '\x1b[1;3D'],
  [2, 'ArrowLeft', 'ArrowLeft', 37, '\x1b[1;5D'],
  [9, 'ArrowUp', 'ArrowUp', 38, '\x1b[1;4A'],
  [1, 'PageUp', 'PageUp', 33, '\x1b[5;3~'],
  [2, 'Insert', 'Insert', 45, '\x1b[2;5~'],
  [2, 'Backspace', 'Backspace', 8, '\x08'],
  [8, 'Tab', 'Tab', 9, '\x1b[Z'],
  [0, 'F5', 'F5', 116, '\x1b[15~'],
]

test('every key gives what it gives in other terminals, in any keyboard layout', async () => {
  await page.keyboard.type('ls -l')
  for (const keys of ['Control+Slash', 'Shift+Enter']) await page.keyboard.press(keys)
  await expectTyped('ls -l\x1f\r')
  const session = await page.context().newCDPSession(page)
  const sent: string[] = []
  for (const [modifiers, code, key, windowsVirtualKeyCode] of RUSSIAN_KEYS) {
    const text = modifiers % 8 === 0 && key.length === 1 ? key : undefined
    const press = { modifiers, code, key, windowsVirtualKeyCode }
    await session.send('Input.dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', text, ...press })
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...press })
    sent.push(await typed())
  }
  expect(sent).toEqual(RUSSIAN_KEYS.map((row) => row[4]))
  expect(failures).toEqual([])
})

test('a paste stays one paste, and text that comes without keys comes once', async () => {
  await print(page, '\x1b[?2004h')
  await page.evaluate(() => {
    main.clipboard = 'a\n\x1b[201~ b'
  })
  await page.keyboard.down('Control')
  await page.keyboard.down('KeyV')
  await page.keyboard.down('KeyV')
  await page.keyboard.up('KeyV')
  await page.keyboard.up('Control')
  await expectTyped('\x1b[200~a\r[201~ b\x1b[201~')
  await page.keyboard.insertText('😀')
  await page.keyboard.insertText('😀')
  await expectTyped('😀😀')

  // A dead key, then a capital: the only letter that passes through the widget's text field.
  const session = await page.context().newCDPSession(page)
  await session.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 })
  await page.keyboard.insertText('é')
  await expectTyped('é')
  await expect.poll(() => page.locator('.xterm-helper-textarea').inputValue(), LIMIT).toBe('')
  await page.keyboard.type('aB')
  await expectTyped('aB')
})

test('a file whose name is a command arrives as a name', async () => {
  await page.evaluate(() => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([''], 'x $(touch pwned) y.txt'))
    const screen = document.querySelector('.xterm-screen')
    screen?.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  })
  await expectTyped("'x $(touch pwned) y.txt' ")
})

test('a click in a box between two rules moves the cursor', async () => {
  const rule = '─'.repeat(40)
  await print(page, `\x1b[2J\x1b[H${rule}\r\n> some text\r\n${rule}\x1b[2;5H`)
  const cell = await page.evaluate(() => {
    const { left, top, width, height } =
      document.querySelector('.xterm-screen')?.getBoundingClientRect() ?? new DOMRect()
    const { cols = 1, rows = 1 } = main.spawned[0] ?? {}
    return { x: left + (width / cols) * 7.5, y: top + (height / rows) * 1.5 }
  })
  await page.mouse.click(cell.x, cell.y)
  await expectTyped('\x1b[C'.repeat(3))

  // Who types on at once means the clicked place, however busy the page is.
  const busy = page.evaluate(() => {
    const end = performance.now() + 500
    while (performance.now() < end);
  })
  await Promise.all([busy, page.mouse.click(cell.x, cell.y), page.keyboard.type('ab')])
  await expectTyped(`${'\x1b[C'.repeat(3)}ab`)

  // What asks for a password would take the arrows for a part of it.
  await print(page, '\x1b[2J\x1b[H$ sudo apt upgrade\r\n[sudo] password for anna: ')
  await page.mouse.click(cell.x + 60, cell.y)
  await expectTyped('')
})

test('another place in the layout keeps the terminal, its scroll position and its focus', async () => {
  await print(page, 'line\r\n'.repeat(100))
  const state = () =>
    page.evaluate(() => ({
      scrollTop: document.querySelector('.xterm-viewport')?.scrollTop,
      focused: document.querySelector('.xterm')?.contains(document.activeElement),
      marked: document.querySelector('.xterm')?.hasAttribute('data-marked'),
      side: document.querySelector('.xterm')?.closest('#left, #right')?.id,
    }))
  await page.evaluate(() => document.querySelector('.xterm')?.setAttribute('data-marked', ''))
  const scrollTop = async () => (await state()).scrollTop!
  await expect.poll(scrollTop, LIMIT).toBeGreaterThan(0)
  const end = await scrollTop()
  await page.mouse.move(300, 200)
  await page.mouse.wheel(0, -200)
  let before = await state()
  const rests = async () => {
    const last = before
    await page.waitForTimeout(300)
    before = await state()
    return before.scrollTop === last.scrollTop && before.scrollTop! < end
  }
  await expect.poll(rests, LIMIT).toBe(true)
  await page.evaluate(() => show({ side: 'right' }))
  await page.waitForTimeout(200)
  await expect.poll(state, LIMIT).toEqual({ ...before, focused: true, marked: true, side: 'right' })
  expect(await page.evaluate(() => [main.watched, main.resized])).toEqual([['+p1'], []])
})

function removeGpu() {
  const { prototype } = HTMLCanvasElement
  const { getContext } = prototype
  prototype.getContext = function (this: HTMLCanvasElement, kind: string, ...rest: []) {
    return kind === 'webgl2' ? null : getContext.call(this, kind, ...rest)
  } as typeof getContext
}

test.each([true, false])(
  'a click opens a link though it also brings the keyboard (with a graphics card: %s)',
  async (hasGpu) => {
    if (!hasGpu) {
      await page.addInitScript(removeGpu)
      await page.reload()
      await page.evaluate(() => show({}))
      await programStarts(page)
    }
    const link = 'https://site.test/a'
    await print(page, `\x1b[2J\x1b[H${link}\r\n$ `)
    await page.evaluate(() => show({ active: false }))
    await drawn(page)
    const { x, y } = (await page.locator('.xterm-screen').boundingBox())!
    const pointer = page.locator('.xterm-cursor-pointer')
    await page.mouse.move(x + 60, y + 5)
    await expect.poll(() => pointer.count(), LIMIT).toBe(1)
    await page.mouse.down()
    // Nobody lets go of the button before the terminal has shown that it has the keyboard.
    await drawn(page)
    await expect.poll(() => pointer.count(), LIMIT).toBe(1)
    await page.mouse.up()
    await expect.poll(() => page.evaluate(() => main.opened), LIMIT).toEqual([link])
  },
)

test('who selects a link to copy it does not open it, also where the agent selects', async () => {
  const link = 'https://site.test/abcdef'
  const pointer = page.locator('.xterm-cursor-pointer')
  const opened = () => page.evaluate(() => main.opened)
  await print(page, `\x1b[2J\x1b[H${link}\r\n$ `)
  const { x, y } = (await page.locator('.xterm-screen').boundingBox())!
  const drag = async (whileHeld = async () => {}) => {
    await page.mouse.move(x + 60, y + 5)
    await expect.poll(() => pointer.count(), LIMIT).toBe(1)
    await page.mouse.down()
    await page.mouse.move(x + 100, y + 5, { steps: 4 })
    await whileHeld()
    await page.mouse.up()
  }
  await drag()
  await page.mouse.click(x + 80, y + 5, { button: 'right', delay: 50 })
  await expect.poll(() => page.evaluate(() => main.clipboard), LIMIT).not.toBe('')
  expect(await opened()).toEqual([])

  await page.evaluate(() => show({ pane: { id: 'p1', title: 'OpenCode', agent: 'custom', customCommand: 'opencode' } }))
  await print(page, '\x1b[?1002h\x1b[?1006h')
  await drag(async () => {
    await print(page, `\x1b[H${link.slice(0, 8)}\x1b[7m${link.slice(8, 12)}\x1b[m\x1b[2;3H`)
    await drawn(page)
    await expect.poll(() => pointer.count(), LIMIT).toBe(1)
  })
  expect(await opened()).toEqual([])
  await page.mouse.click(x + 60, y + 5)
  await expect.poll(opened, LIMIT).toEqual([link])
})

test('without a graphics card a cursor of each shape blinks, nothing is animated, and no letters are drawn for it', async () => {
  await page.addInitScript(removeGpu)
  await page.reload()
  const letters = await page.evaluateHandle(() => {
    const drawn = { count: 0 }
    const { prototype } = CanvasRenderingContext2D
    const { getImageData } = prototype
    prototype.getImageData = function (...args) {
      drawn.count++
      return getImageData.apply(this, args)
    }
    return drawn
  })
  await page.evaluate(() => show({}))
  await programStarts(page)
  await page.locator('.xterm-helper-textarea').focus()
  const blinking = async (shape: string) => {
    await page.keyboard.press('a')
    return page.evaluate(async (shape) => {
      const looks = new Set<string>()
      let animated = 0
      for (const end = performance.now() + 1500; performance.now() < end; ) {
        await new Promise(requestAnimationFrame)
        const cursor = document.querySelector(`.xterm-cursor-${shape}`)
        if (!cursor) continue
        const { backgroundColor, borderBottomStyle, boxShadow } = getComputedStyle(cursor)
        looks.add([backgroundColor, borderBottomStyle, boxShadow].join())
        animated += document.getAnimations().filter(({ playState }) => playState === 'running').length
      }
      return { looks: looks.size, animated }
    }, shape)
  }
  for (const [shape, number] of Object.entries({ block: 1, underline: 3, bar: 5 })) {
    await print(page, `\x1b[${number} q`)
    await expect.poll(() => blinking(shape), LIMIT).toEqual({ looks: 2, animated: 0 })
  }
  expect(await letters.evaluate(({ count }) => count)).toBe(0)
})

test.each([true, false])('a closed terminal leaves nothing in the page (with a graphics card: %s)', async (hasGpu) => {
  if (!hasGpu) await page.evaluate(removeGpu)
  const session = await page.context().newCDPSession(page)
  const listeners = async () => {
    const { result } = await session.send('Runtime.evaluate', { expression: 'window' })
    return (await session.send('DOMDebugger.getEventListeners', { objectId: result.objectId! })).listeners.length
  }
  const terminals = (count: number) => expect.poll(() => page.locator('.xterm').count(), LIMIT).toBe(count)
  const close = async () => {
    await page.evaluate(() => {
      const all = globalThis as unknown as { views?: WeakRef<Element>[] }
      all.views = [...(all.views ?? []), new WeakRef(document.querySelector('.xterm')!)]
      show({ side: 'none' })
    })
    await terminals(0)
    // What was drawn has gone; the rest of the cleaning up comes after the next picture.
    await drawn(page)
  }
  await close()
  const before = await listeners()
  for (let n = 0; n < 4; n++) {
    await page.evaluate(() => show({ side: 'left' }))
    await terminals(1)
    await expect.poll(listeners, LIMIT).toBeGreaterThan(before)
    await close()
    await expect.poll(listeners, LIMIT).toBe(before)
  }
  // The page knows its last terminal, and the one with which it learned that there is no graphics card.
  const inMemory = async () => {
    await session.send('HeapProfiler.collectGarbage')
    return page.evaluate(() => {
      const { views = [] } = globalThis as unknown as { views?: WeakRef<Element>[] }
      return views.slice(2, -1).filter((view) => view.deref()).length
    })
  }
  await expect.poll(inMemory, LIMIT).toBe(0)
})

test('output after the history was cleared is followed to its end', async () => {
  const lines = (count: number) => Array.from({ length: count }, (_, n) => `line ${n}\r\n`).join('')
  const fromEnd = () =>
    page.evaluate(() => {
      const { scrollTop, scrollHeight, clientHeight } = document.querySelector('.xterm-viewport')!
      return scrollHeight - clientHeight - scrollTop
    })
  await print(page, lines(1000))
  await expect.poll(fromEnd, LIMIT).toBeLessThan(1)
  await page.evaluate(async (text) => {
    const shortened = new Promise((resolve) => {
      const area = document.querySelector('.xterm-scroll-area')!
      new MutationObserver(resolve).observe(area, { attributeFilter: ['style'] })
    })
    main.print('p1', '\x1b[H\x1b[2J\x1b[3J')
    await shortened
    // Only with the next picture the browser tells that it had to move the text.
    main.print('p1', text)
  }, lines(300))
  await page.waitForTimeout(300)
  await expect.poll(fromEnd, LIMIT).toBeLessThan(1)
})

test('a flood is drawn no more than fifteen times a second', async () => {
  const { pictures, seconds } = await page.evaluate(async () => {
    const pictures = new Set<unknown>()
    const { prototype } = WebGL2RenderingContext
    const draw = prototype.drawElementsInstanced
    prototype.drawElementsInstanced = function (...args) {
      // The time is the same for all that is drawn for one picture.
      pictures.add(document.timeline.currentTime)
      draw.apply(this, args)
    }
    const startedAt = performance.now()
    const before = main.acked
    const piece = 'a line of a flood\r\n'.repeat(1700)
    const PIECES = 600
    for (let n = 0; n < PIECES; n++) main.print('p1', piece)
    while (main.acked < before + piece.length * PIECES) await new Promise((resolve) => setTimeout(resolve))
    return { pictures: pictures.size, seconds: (performance.now() - startedAt) / 1000 }
  })
  expect(pictures).toBeGreaterThan(1)
  expect(pictures / seconds).toBeLessThan(20)
})

test('the process follows the size of the pane, and keeps its own in a pane too small', async () => {
  await page.evaluate(() => show({ width: 600 }))
  await expect.poll(() => page.evaluate(() => main.resized.length), LIMIT).toBe(1)
  await page.evaluate(() => show({ width: 60 }))
  await page.waitForTimeout(400)
  expect(await page.evaluate(() => main.resized)).toHaveLength(1)
})

test('after an exit a typed line starts the program again', async () => {
  await page.evaluate(() => main.exit('p1', 3))
  const bar = page.locator('.terminal-exit-text')
  await expect
    .poll(() => bar.textContent(), LIMIT)
    .toBe('Процесс завершён (код 3) · напишите и нажмите Enter — перезапущу')
  await page.keyboard.type('echo back')
  await expect
    .poll(() => bar.textContent(), LIMIT)
    .toBe('Процесс завершён (код 3) · Enter — перезапущу и отправлю: echo back')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.evaluate(() => main.submitted), LIMIT).toEqual(['echo back'])
  expect(await page.evaluate(() => main.spawned.length)).toBe(2)
  await expect.poll(() => bar.count(), LIMIT).toBe(0)
})
