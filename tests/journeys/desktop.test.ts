import { spawn } from 'node:child_process'
import { cp, mkdtemp, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type AppPage, type Desktop, type DesktopWindow, startDesktop } from '#desktop'
import { REST_MS } from '#shared/window/dialogs'
import { holdWindows, OUT_OF_SIGHT } from '../../src/desktop/browser/x11-hold.ts'
import { freePort } from '../free-port.ts'
import { removeFolder } from '../remove-folder.ts'
import { attachTo, connectScreen, untilOnScreen, windowGone } from './support/application.ts'
import { startDisplay, type TestDisplay } from './support/display.ts'
import { onScreen, showTrueFocus } from './support/screen.ts'

const PAGE = `<!doctype html><title>Страница</title><a id=out href="https://example.com/a?b=1&c">out</a><script type=module src=./page.js></script>`
const PAGE_SCRIPT = `document.body.dataset.found = Object.getOwnPropertyNames(window).filter((name) => /yelto|receiver_/i.test(name))`
/** Gives the page the bare transport: what travels over it is the business of others. */
const BRIDGE = `var bridge = (function (exports) {
  exports.installBridge = (transport) => {
    globalThis.transport = transport
    globalThis.heard = []
    transport.onFrame((text, beside) => {
      const frame = JSON.parse(text.replace(/^~/, ''))
      // Long texts come beside, and a mark of their own stands in their place.
      if (beside.length > 0) frame[2] = beside
      heard.push(frame)
    })
  }
  return exports
})({})`

const MESSAGES = 100_000

let display: TestDisplay
let folder: string
let desktop: Desktop
let window: DesktopWindow
let browser: Browser
const messages: [channel: string, args: unknown[]][] = []
const asked: unknown[] = []
let port = 0

/** The page with that title, over the port that only tests open. */
async function find(title: string): Promise<Page> {
  const found = await attachTo(port, title, async (page) => {
    // The window's blank first document has the title already. A page that is just being replaced has none to tell.
    return page.url().startsWith('https:') && (await page.title().catch(() => '')) === title
  })
  browser = found.browser
  return found.page
}

async function attach(title: string): Promise<Page> {
  const page = await find(title)
  await untilOnScreen(page, display.name)
  return page
}

const soon = <T>(check: () => T | Promise<T>) => vi.waitFor(check, 60_000)

/** The title of the window that has the keyboard. */
const titleInFront = () => onScreen(display.name, 'xdotool', 'getactivewindow', 'getwindowname')

/** The title of the window that no other covers. */
async function titleOnTop() {
  const stack = await onScreen(display.name, 'xprop', '-root', '_NET_CLIENT_LIST_STACKING')
  return onScreen(display.name, 'xdotool', 'getwindowname', stack.split(/[ ,]+/).at(-1) ?? '')
}

const loaded = (page: AppPage) => new Promise<void>((done) => page.on('loaded', done))

beforeAll(async () => {
  display = await startDisplay()
  folder = await mkdtemp(join(tmpdir(), 'desktop-'))
  port = await freePort()
  vi.stubEnv('DISPLAY', display.name)
  vi.stubEnv('YELTO_TEST_PORT', String(port))
  // Dialogs are a page of the application's own.
  await cp(new URL('../../dist/pages', import.meta.url), folder, { recursive: true })
  await writeFile(join(folder, 'index.html'), PAGE)
  await writeFile(join(folder, 'page.js'), PAGE_SCRIPT)
  await writeFile(join(folder, 'bridge.js'), BRIDGE)
  desktop = await startDesktop({
    userData: folder,
    pages: folder,
    bridgeScript: join(folder, 'bridge.js'),
    messages: {
      async request(_page, _channel, args) {
        if (args.length === 0) throw new Error('нечего складывать')
        return args.reduce((sum: number, value) => sum + Number(value), 0)
      },
      message: (_page, channel, args) => void messages.push([channel, args]),
      ask(_page, channel, args) {
        asked.push([channel, args])
        return { scale: 1 }
      },
      streamOf: (channel, [stream]) => (channel === 'output' ? String(stream) : undefined),
    },
  })
  window = desktop.windows.create({ title: 'Проба', width: 700, height: 500, x: 90, y: 70, backgroundColor: '#101012' })
  await window.page.load({ file: 'index.html', query: { w: 'main' } })
  window.show()
})

afterAll(async () => {
  await browser?.close()
  await desktop?.close()
  await display?.close()
  removeFolder(folder)
  vi.unstubAllEnvs()
})

/** The window layer carries any event; only the application is bound to the bridge's table. */
const sendAny = (...event: [channel: string, ...values: unknown[]]) =>
  Reflect.apply(window.page.send, window.page, event)

test('a window shows its page, which has the transport and nothing else of ours', async () => {
  const page = await attach('Проба')
  expect(await page.evaluate(() => [document.body.dataset.found, isSecureContext])).toEqual(['', true])
  await soon(() => expect(window.bounds()).toEqual({ x: 90, y: 70, width: 700, height: 500 }))
  expect(await page.evaluate('transport.ask(\'["scale",["мир"]]\')')).toBe('{"scale":1}')
  expect(asked).toEqual([['scale', ['мир']]])
})

test('a window that was on the screen before anybody waited for it is taken from there all the same', async () => {
  const other = spawn('xmessage', ['-name', 'late', 'Поздно'])
  const x = await connectScreen(display.name)
  try {
    const id = await soon(() => onScreen(display.name, 'xdotool', 'search', '--onlyvisible', '--classname', '^late$'))
    const held = await holdWindows(x)('late')()
    await held?.outOfSight
    expect(String(held?.id)).toBe(id)
    // The window manager has been told to let go of it, and may take its time.
    const place = () => onScreen(display.name, 'xdotool', 'getwindowgeometry', id)
    await soon(async () => expect(await place()).toContain(`Position: ${OUT_OF_SIGHT},`))
    expect(await holdWindows(x)('never')()).toBeUndefined()
  } finally {
    x.close()
    other.kill()
  }
})

test('answers and events come in the order in which they were sent', async () => {
  const page = await attach('Проба')
  await page.evaluate(`transport.post('["r",1,"sum",[2,3]]'); transport.post('["r",2,"sum",[]]')`)
  await soon(async () =>
    expect(await page.evaluate('heard')).toEqual([
      ['a', 1, true, 5],
      ['a', 2, false, 'нечего складывать'],
    ]),
  )
  await page.evaluate('heard.length = 0')
  for (let n = 0; n < 1000; n++) sendAny('n', n)
  await soon(async () => expect(await page.evaluate('heard.length')).toBe(1000))
  expect(await page.evaluate(`heard.every(([kind, channel, [n]], at) => kind === 'e' && n === at)`)).toBe(true)
})

test('short output of one stream overtakes the flood of another, and nothing else', async () => {
  const page = await attach('Проба')
  messages.length = 0
  // This message comes behind the browser's answers to all that was sent before: nothing is on its way any more.
  await page.evaluate(`heard.length = 0; transport.post('["m",0,"rest",[]]')`)
  await soon(() => expect(messages).toHaveLength(1))
  const flood = Array.from({ length: 20 }, (_, n) => `a${n}`)
  for (const name of flood) sendAny('output', 'a', `${name}:${'x'.repeat(40_000)}`)
  // By now the first pieces are on their way, and end within the third text.
  await Promise.resolve()
  for (const name of ['b0', 'a20', 'b1']) sendAny('output', name[0], name)
  sendAny('other', 'answer')
  sendAny('output', 'b', 'b2')
  await soon(async () => expect(await page.evaluate('heard.length')).toBe(25))
  expect(await page.evaluate(`heard.map(([, , args]) => args.at(-1).split(':')[0])`)).toEqual([
    ...flood.slice(0, 3),
    'b0',
    'b1',
    ...flood.slice(3),
    'a20',
    'answer',
    'b2',
  ])
})

test('of many messages from a page none is lost or out of turn', async () => {
  const page = await attach('Проба')
  messages.length = 0
  await page.evaluate(`for (let n = 0; n < ${MESSAGES}; n++) transport.post('["m",0,"n",[' + n + ']]')`)
  await soon(() => expect(messages.length).toBe(MESSAGES))
  expect(messages.findIndex(([, [n]], at) => n !== at)).toBe(-1)
})

test('a long text arrives whole in both directions', async () => {
  const page = await attach('Проба')
  messages.length = 0
  const text = 'ж😀"\\\\\r\n'.repeat(50_000) + '/* ж */ \ud83d `$`'.repeat(10_000)
  await page.evaluate('heard.length = 0')
  sendAny('text', text)
  await soon(async () => expect(await page.evaluate('heard.length')).toBe(1))
  await page.evaluate(`transport.post(JSON.stringify(['m', 0, 'text', heard[0][2]]))`)
  await soon(() => expect(messages).toHaveLength(1))
  expect(messages[0]![1][0] === text).toBe(true)
})

test('a page cannot leave: the address is handed out instead', async () => {
  const left: string[] = []
  const stop = window.page.on('leaving', (url) => left.push(url))
  const page = await attach('Проба')
  await page.click('#out')
  await page.evaluate(`open('mailto:a@example.com'); void setTimeout(() => (location.href = 'https://example.com/b'))`)
  await soon(() =>
    expect(left).toEqual(['https://example.com/a?b=1&c', 'mailto:a@example.com', 'https://example.com/b']),
  )
  await soon(async () => expect(await page.title()).toBe('Проба'))
  stop()
})

test('undo changes the field with the keyboard and no other', async () => {
  const page = await attach('Проба')
  const texts = () => page.evaluate(`[...document.querySelectorAll('textarea')].map(({ value }) => value)`)
  await page.evaluate(`document.body.insertAdjacentHTML('beforeend', '<textarea></textarea><textarea></textarea>')`)
  const [notes, chat] = [page.locator('textarea').first(), page.locator('textarea').last()]
  await notes.focus()
  await page.keyboard.insertText('заметка')
  await chat.focus()
  await page.keyboard.insertText('ответ')
  for (const _ of [1, 2]) await page.keyboard.press('Control+z')
  expect(await texts()).toEqual(['заметка', ''])
  await page.evaluate('document.activeElement.blur()')
  await page.keyboard.press('Control+z')
  expect(await texts()).toEqual(['заметка', ''])
  await notes.press('Control+z')
  expect(await texts()).toEqual(['', ''])

  await page.keyboard.insertText('заметка')
  await chat.evaluate((field) => Object.assign(field.style, { opacity: 0 }))
  await chat.pressSequentially('A')
  for (const _ of [1, 2]) await notes.press('Control+z')
  expect(await texts()).toEqual(['', ''])
  await page.evaluate(`for (const field of document.querySelectorAll('textarea')) field.remove()`)
})

test('on a French and a Dvorak keyboard, too, a field is copied, cut and filled by the letters of these keys', async () => {
  const page = await attach('Проба')
  await page.evaluate(`document.body.insertAdjacentHTML('beforeend', '<textarea></textarea>')`)
  const field = page.locator('textarea')
  await field.focus()
  await page.keyboard.insertText('ответ')
  const keys = await page.context().newCDPSession(page)
  async function press(letter: string, code: string) {
    const key = { key: letter, code, windowsVirtualKeyCode: letter.toUpperCase().charCodeAt(0), modifiers: 2 }
    for (const type of ['rawKeyDown', 'keyUp'] as const) await keys.send('Input.dispatchKeyEvent', { type, ...key })
    return field.inputValue()
  }
  await press('a', 'KeyQ')
  expect(await press('x', 'KeyB')).toBe('')
  await press('v', 'Period')
  expect(await press('v', 'Period')).toBe('ответответ')
  await field.evaluate((element) => element.remove())
})

test('the button of a message box is pressed through the test port', async () => {
  const box = { type: 'question', title: 'Вопрос', message: 'Продолжить?', buttons: ['Да', 'Нет'] } as const
  const answer = desktop.dialogs.message({ ...box, buttons: [...box.buttons] }, window)
  const page = await attach('Вопрос')
  await page.getByRole('button', { name: 'Да' }).click().catch(windowGone)
  expect(await answer).toBe(0)
})

test('a question that came while its window was minimised stands before the window when the user is back', async () => {
  window.minimize()
  const question = { type: 'question', title: 'Вопрос', message: 'Продолжить?', careful: true } as const
  const answer = desktop.dialogs.message({ ...question, buttons: ['Да', 'Нет'] }, window)
  const box = await attach('Вопрос')
  const page = await find('Проба')
  await showTrueFocus(page)
  await soon(() => expect(window.isFocused()).toBe(false))
  const back = new Promise<void>((done) => window.on('focus', done))
  window.restore()
  window.focus()
  await back
  await soon(async () => expect(await titleOnTop()).toBe('Вопрос'))
  // There he may look at what it is about, and work on.
  await page.evaluate(`addEventListener('keydown', ({ key }) => (document.body.dataset.pressed = key))`)
  await soon(async () => {
    // A click that comes before the window is drawn again goes to the desktop.
    await onScreen(display.name, 'xdotool', 'mousemove', '110', '550', 'click', '1')
    expect(await titleInFront()).toBe('Проба')
  })
  await onScreen(display.name, 'xdotool', 'key', 'a')
  await soon(async () => expect(await page.evaluate('document.body.dataset.pressed')).toBe('a'))
  expect(await titleOnTop()).toBe('Вопрос')
  // Tab leads to the question, also when he has been there and gone back.
  for (const _ of ['once', 'again']) {
    await page.waitForTimeout(REST_MS + 100)
    await onScreen(display.name, 'xdotool', 'key', 'Tab')
    await soon(async () => expect(await titleInFront()).toBe('Вопрос'))
    await onScreen(display.name, 'xdotool', 'mousemove', '110', '550', 'click', '1')
    await soon(async () => expect(await titleInFront()).toBe('Проба'))
  }
  await box.getByRole('button', { name: 'Да' }).click().catch(windowGone)
  expect(await answer).toBe(0)
})

test('a folder is chosen by its typed path, once it is there', async () => {
  const answer = desktop.dialogs.openFolder({ title: 'Папка' }, window)
  const page = await attach('Папка')
  const choose = page.getByRole('button', { name: 'Выбрать папку' })
  await page.getByLabel('Путь').fill(join(folder, 'missing'))
  await choose.click()
  await page.getByText('Эту папку открыть нельзя').waitFor()
  expect(await choose.isDisabled()).toBe(true)
  await page.getByLabel('Путь').fill(folder)
  await choose.click().catch(windowGone)
  expect(await answer).toBe(folder)
})

test('a dialog whose page does not load comes to the screen all the same, where it can be closed', async () => {
  await writeFile(join(folder, 'dialog.html'), '<title>Пусто</title>')
  const answer = desktop.dialogs.openFolder({ title: 'Пусто' }, window)
  await soon(async () => expect(await titleInFront()).toBe('Пусто'))
  await onScreen(display.name, 'xdotool', 'key', 'alt+F4')
  expect(await answer).toBeUndefined()
})

test('a page that crashes says so and can be loaded again', async () => {
  const gone = new Promise((done) => window.page.on('gone', done))
  window.page.end()
  expect(await gone).toMatchObject({ reason: 'crashed' })
  await window.page.load({ file: 'index.html', query: { w: 'main' } })
  expect(window.page.isCrashed()).toBe(false)
})

test('the clipboard outlives the processes of all pages', async () => {
  await desktop.clipboard.writeText('абв')
  const gone = new Promise((done) => window.page.on('gone', done))
  const { processInfo } = await (await browser.newBrowserCDPSession()).send('SystemInfo.getProcessInfo')
  for (const { id } of processInfo.filter(({ type }) => type === 'renderer')) {
    try {
      process.kill(id, 'SIGKILL')
    } catch {} // that of a closed box was on its way out
  }
  await gone
  await window.page.load({ file: 'index.html', query: { w: 'main' } })
  await soon(async () => expect(await desktop.clipboard.readText()).toBe('абв'))
})

test('what a busy page was told last it can still save when its window closes', async () => {
  const second = desktop.windows.create({ title: 'Проба', width: 500, height: 400, backgroundColor: '#101012' })
  await second.page.load({ file: 'index.html', query: { w: 'second' } })
  second.show()
  const { page } = await attachTo(port, 'second', async (page) => page.url().includes('w=second'))
  await page.evaluate(`addEventListener('pagehide', () => {
    transport.post(JSON.stringify(['m', 0, 'saved', [heard.at(-1)?.[1]]]))
  })`)
  messages.length = 0
  const tell = (...event: [channel: string, ...values: unknown[]]) =>
    Reflect.apply(second.page.send, second.page, event)
  for (let n = 0; n < 50; n++) tell('output', 'a', 'x'.repeat(40_000))
  tell('news')
  second.close()
  await soon(() => expect(messages[0]).toEqual(['saved', ['news']]))
  await soon(() => expect(second.isDestroyed()).toBe(true))
})

test('when the browser dies every window comes back with its page and its place', async () => {
  const second = desktop.windows.create({ title: 'Вторая', width: 500, height: 400, backgroundColor: '#101012' })
  await second.page.load({ file: 'index.html', fragment: 'popout=1' })
  // The window opens without a position, and the user moves it.
  second.show()
  const moved = await soon(() => onScreen(display.name, 'xdotool', 'search', '--onlyvisible', '--name', 'Вторая'))
  await soon(async () => {
    await onScreen(display.name, 'xdotool', 'windowmove', moved, '333', '222')
    expect(second.bounds().x).toBe(333)
  })
  const died = new Promise<Record<string, unknown>>((done) => desktop.windows.on('helperGone', done))
  const session = await browser.newBrowserCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  const first = processInfo.find(({ type }) => type === 'browser')!.id
  process.kill(first, 'SIGKILL')
  expect(await died).toMatchObject({ signal: 'SIGKILL' })
  // The next one dies too, before it can show anything.
  const next = await soon(async () => {
    const { pid } = JSON.parse(await readFile(join(folder, 'browser/process.json'), 'utf8'))
    expect(pid).not.toBe(first)
    return pid
  })
  process.kill(next, 'SIGKILL')
  await new Promise((done) => desktop.windows.on('helperGone', done))
  await Promise.all([loaded(window.page), loaded(second.page)])
  expect(desktop.windows.list()).toEqual([window, second])
  await soon(() => expect(window.bounds()).toEqual({ x: 90, y: 70, width: 700, height: 500 }))
  const page = await find('Вторая')
  await soon(async () => expect(await page.evaluate('[screenX, screenY]')).toEqual([333, 222]))
  expect(page.url()).toContain('#popout=1')
})
