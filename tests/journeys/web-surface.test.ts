// A web view in a real window, used with the X server's own mouse and keyboard.

import { cp, mkdir, mkdtemp, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser, Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import {
  type Desktop,
  type DesktopWindow,
  type Partition,
  startDesktop,
  type ViewHandlers,
  type WebHit,
  type WebView,
} from '#desktop'
import { closeServer, listenOn } from '#main/base/http/testing'
import { freePort } from '../free-port.ts'
import { removeFolder } from '../remove-folder.ts'
import { attachTo, untilOnScreen } from './support/application.ts'
import { startDisplay, type TestDisplay } from './support/display.ts'
import { onScreen } from './support/screen.ts'

const WORLD = 'test'
const HOLE = { x: 40, y: 30, width: 600, height: 400 }
const APPLICATION = `<!doctype html><title>Приложение</title><script>keys = []; addEventListener('keydown', (event) => keys.push(event.key), true)</script>`
/** Rows of 40 pixels, one control in each. */
const STYLE =
  '<style>body{margin:0}body>:not(script,style){display:block;box-sizing:border-box;width:300px;height:40px;margin:0;border:0}</style>'

let display: TestDisplay
let folder: string
let desktop: Desktop
let window: DesktopWindow
let browser: Browser
let application: Page
let partition: Partition
let view: WebView
let site = ''

const server = createServer(({ url = '' }, response) => {
  if (url === '/silence') return
  response.setHeader('content-type', 'text/html; charset=utf-8')
  response.end(`<!doctype html>${STYLE}<body>${new URL(url, site).searchParams.get('html')}`)
})
const address = (html: string, origin = site) => `${origin}/?html=${encodeURIComponent(html)}`

const HANDLERS: ViewHandlers = {
  windowOpen() {},
  download: () => undefined,
  login: async () => undefined,
  dialog: async () => ({ accept: false }),
}

const soon = <T>(check: () => T | Promise<T>) => vi.waitFor(check, 40_000)

beforeAll(async () => {
  display = await startDisplay()
  folder = await mkdtemp(join(tmpdir(), 'web-surface-'))
  site = `http://127.0.0.1:${await listenOn(server)}`
  const port = await freePort()
  vi.stubEnv('DISPLAY', display.name)
  vi.stubEnv('YELTO_TEST_PORT', String(port))
  await cp(new URL('../../dist/pages', import.meta.url), folder, { recursive: true })
  await writeFile(join(folder, 'index.html'), APPLICATION)
  await writeFile(join(folder, 'bridge.js'), 'const bridge = { installBridge() {} }')
  const messages = { request: async () => {}, message() {}, ask() {}, streamOf: () => undefined }
  desktop = await startDesktop({ userData: folder, pages: folder, bridgeScript: join(folder, 'bridge.js'), messages })
  window = desktop.windows.create({
    title: 'Приложение',
    width: 800,
    height: 600,
    x: 50,
    y: 50,
    backgroundColor: '#101012',
  })
  await window.page.load({ file: 'index.html' })
  window.show()
  ;({ browser, page: application } = await attachTo(port, 'the page', async (page) =>
    page.url().includes('index.html'),
  ))
  // The driver would answer in the place of the application, and let each window close.
  application.context().on('dialog', () => {})
  partition = (await desktop.web()).partition('test', {
    identity: ({ userAgent }) => ({ userAgent, acceptLanguage: 'ru', brands: [], platform: 'Linux' }),
    blockedPorts: () => [],
    allowsRequest: () => true,
    scripts: [{ world: WORLD, source: '' }],
  })
  await untilOnScreen(application, display.name)
  await soon(() => expect(window.isFocused()).toBe(true))
})

afterEach(() => view.close())

afterAll(async () => {
  await browser?.close()
  await desktop?.close()
  await Promise.all([display.close(), closeServer(server)])
  removeFolder(folder)
})

const xdotool = (...args: (string | number)[]) => onScreen(display.name, 'xdotool', ...args.map(String))
const inWeb = (script: string) => view.mainFrame(WORLD)?.evaluate(script)
const webHas = (script: string, value: unknown) => soon(async () => expect(await inWeb(script)).toEqual(value))
const surfaceFrame = () => application.frameLocator('iframe[title="Веб-страница"]')

/** The colour that the window shows at the surface's lower right corner. */
const shownColour = () =>
  surfaceFrame()
    .locator('canvas')
    .evaluate((canvas: HTMLCanvasElement) => {
      const context = new OffscreenCanvas(1, 1).getContext('2d')!
      context.drawImage(canvas, 30 - canvas.width, 30 - canvas.height)
      return `${canvas.clientWidth}x${canvas.clientHeight} ${context.getImageData(0, 0, 1, 1).data.slice(0, 3)}`
    })

async function show(html: string) {
  view = partition.createView(HANDLERS)
  const loaded = new Promise<void>((done) => view.on('loadStop', done))
  view.load(address(`${html}<style>html{background:#123457}</style>`))
  view.surface.mount(window)
  view.surface.setBounds(HOLE)
  await loaded
  // Exact only in the picture without loss that comes at rest.
  await soon(async () => expect(await shownColour()).toBe('600x400 18,52,87'))
}

async function pointAt(row: number, x = 20) {
  const [left, top] = await application.evaluate(() => [
    screenX + (outerWidth - innerWidth) / 2,
    screenY + outerHeight - innerHeight,
  ])
  await xdotool('mousemove', left! + HOLE.x + x, top! + HOLE.y + row * 40 + 15)
}

async function click(row: number, button = 1, x = 20) {
  await pointAt(row, x)
  await xdotool('click', button)
}

test('until its first page comes, a view is no white sheet', async () => {
  view = partition.createView(HANDLERS)
  const asked = new Promise((done) => server.once('request', done))
  view.load(`${site}/silence`)
  view.surface.mount(window)
  view.surface.setBounds(HOLE)
  await asked
  const frame = application.locator('iframe')
  expect([await frame.isVisible(), await view.surface.capture()]).toEqual([false, undefined])
  view.load(address(''))
  await soon(async () => expect(await frame.isVisible()).toBe(true))
})

test('typing, selecting and the clipboard work in the page, and the application hears no key', async () => {
  await show('<input id=a><textarea id=b></textarea><button onclick="navigator.clipboard.writeText(\'с кнопки\')">')
  view.surface.on('key', ({ code, ctrl }, withhold) => ctrl && code === 'KeyW' && withhold())
  await click(0)
  await webHas('document.activeElement.id', 'a')
  await xdotool('type', 'Hi, x')
  await xdotool('key', 'BackSpace', 'ctrl+w')
  await webHas('a.value', 'Hi, ')
  const typing = await application.context().newCDPSession(application)
  await typing.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'ж', code: 'Semicolon', text: 'ж' })
  await typing.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 })
  await webHas('a.value', 'Hi, ж´')
  await typing.send('Input.insertText', { text: 'é' })
  await webHas('a.value', 'Hi, жé')

  await xdotool('key', 'ctrl+a', 'ctrl+x')
  await soon(async () => expect(await desktop.clipboard.readText()).toBe('Hi, жé'))
  await desktop.clipboard.writeText('из системы')
  await xdotool('key', 'Tab', 'ctrl+v', 'Return', 'z')
  await webHas('[a.value, b.value]', ['', 'из системы\nz'])
  await desktop.clipboard.writeText('!')
  const dvorakPaste = { key: 'v', code: 'Period', windowsVirtualKeyCode: 86, modifiers: 2 }
  for (const type of ['rawKeyDown', 'keyUp'] as const) {
    await typing.send('Input.dispatchKeyEvent', { type, ...dvorakPaste })
  }
  await webHas('b.value', 'из системы\nz!')
  await click(2)
  await soon(async () => expect(await desktop.clipboard.readText()).toBe('с кнопки'))
  expect([await application.evaluate('keys'), window.isFocused()]).toEqual([[], true])

  view.surface.blur()
  await soon(async () => expect(await application.evaluate('document.activeElement.localName')).toBe('body'))
  await xdotool('key', 'q')
  await soon(async () => expect(await application.evaluate('keys')).toEqual(['q']))
})

test('formatting is copied and pasted with its text', async () => {
  await show('<div id=a contenteditable></div>')
  await desktop.clipboard.writeText('важно', '<b>важно</b>')
  await click(0)
  await xdotool('key', 'ctrl+v')
  await webHas('[a.textContent, a.querySelector("b") !== null]', ['важно', true])
  await desktop.clipboard.writeText('')
  await xdotool('key', 'ctrl+a', 'ctrl+c')
  await soon(async () => expect(await desktop.clipboard.readText()).toBe('важно'))
  await soon(async () => expect(await desktop.clipboard.readHtml()).toContain('<b'))
})

test('the pointer meets what it shows at any zoom, with its shape, tooltip, wheel and menu', async () => {
  await show(
    '<p></p><p></p><a href=/to title=Подсказка>ссылка</a><p oncontextmenu="return false"></p><div style=height:2000px></div>',
  )
  const hits: WebHit[] = []
  view.surface.on('contextMenu', (hit) => hits.push(hit))
  await click(3, 3)
  await click(2, 3)
  await soon(() => expect(hits).toMatchObject([{ x: 20, y: 95, linkURL: `${site}/to`, isEditable: false }]))
  const hover = () =>
    surfaceFrame()
      .locator('html')
      .evaluate((root: HTMLElement) => [root.style.cursor, root.title])
  await soon(async () => expect(await hover()).toEqual(['pointer', 'Подсказка']))

  const items = [{ label: 'Нельзя', enabled: false }, 'separator' as const, { label: 'Можно', enabled: true }]
  const chosen = view.surface.showMenu(items, hits[0]!)
  await application.getByRole('menuitem', { name: 'Можно' }).waitFor()
  await xdotool('key', 'Down', 'Return')
  expect(await chosen).toBe(2)

  view.setZoom(2)
  await webHas('devicePixelRatio', 2)
  await inWeb('onclick = ({ clientX, clientY }) => { at = [clientX, clientY] }; 0')
  await click(1, 1, 100)
  await webHas('globalThis.at', [50, 27])
  view.setZoom(1)
  await webHas('devicePixelRatio', 1)
  await xdotool('click', 5)
  await webHas('scrollY > 0', true)
  const zoomed = new Promise((done) => view.surface.on('zoomRequest', done))
  await xdotool('keydown', 'ctrl', 'click', 4, 'keyup', 'ctrl')
  expect(await zoomed).toBe('in')
})

test('the mouse drags cards, selected text and sliders', async () => {
  await show(`<div draggable=true ondragstart="event.dataTransfer.setData('text', 'груз')" ondragend="zone.append('.')">Карточка</div>
    <div id=zone ondragover="event.preventDefault()" ondrop="zone.append(event.dataTransfer.getData('text'))"></div>
    <input id=a><p>Слово</p><input id=r type=range max=300 value=0>`)
  async function drag(from: number, to: number) {
    // Beside the last click, or it would be the next of a double click, which drags nothing.
    await pointAt(from, 32)
    await xdotool('mousedown', 1)
    await pointAt(from, 60)
    await pointAt(to, 200)
    await xdotool('mouseup', 1)
  }
  await drag(0, 1)
  await webHas('zone.textContent', 'груз.')
  await pointAt(3)
  await xdotool('click', '--repeat', 2, 1)
  await webHas('String(getSelection())', 'Слово')
  await drag(3, 2)
  await webHas('a.value', 'Слово')
  await drag(4, 4)
  await webHas('r.value > 150', true)
})

test('lists, dates and files are chosen with the window’s own pop-ups, also in a frame of another site', async () => {
  const inner = address(
    '<select title=внутри onchange="parent.postMessage(value, \'*\')"><option>а<option>б</select>',
    site.replace('127.0.0.1', 'localhost'),
  )
  await show(
    `<input type=date id=d><iframe src="${inner.replaceAll("'", '%27')}"></iframe><input type=file multiple id=f><input type=file webkitdirectory id=g><script>onmessage = ({ data }) => document.title = data</script>`,
  )
  // The engine hands the pointer to such a frame only a moment after it has drawn it.
  let x = 20
  await soon(async () => {
    await pointAt(1, 20 + (x++ % 2))
    expect(await surfaceFrame().locator('html').getAttribute('title')).toBe('внутри')
  })
  await click(1)
  const list = surfaceFrame().locator('select')
  await soon(async () =>
    expect(await list.evaluate((select) => [select.matches(':open'), select.getBoundingClientRect().y])).toEqual([
      true,
      40,
    ]),
  )
  await xdotool('key', 'Down', 'Return')
  await webHas('document.title', 'б')

  await click(0, 1, 290)
  await surfaceFrame().locator('input[type=date]').fill('2031-02-03', { force: true })
  await webHas('d.value', '2031-02-03')

  const chooser = application.waitForEvent('filechooser')
  await click(2)
  expect((await chooser).isMultiple()).toBe(true)
  // Playwright's own way would hand over copies without a path.
  const session = await application.context().newCDPSession(application)
  const { result } = await session.send('Runtime.evaluate', { expression: 'frames[0].document.querySelector("input")' })
  const files = ['index.html', 'bridge.js'].map((name) => join(folder, name))
  await session.send('DOM.setFileInputFiles', { objectId: result.objectId, files })
  await webHas('[...f.files].map(({ name }) => name)', ['index.html', 'bridge.js'])

  await mkdir(join(folder, 'album/may'), { recursive: true })
  await writeFile(join(folder, 'album/may/a.txt'), '')
  const folderChooser = application.waitForEvent('filechooser')
  await click(3)
  await folderChooser
  const field = await session.send('Runtime.evaluate', { expression: 'frames[0].document.querySelector("input")' })
  await session.send('DOM.setFileInputFiles', { objectId: field.result.objectId, files: [join(folder, 'album')] })
  await webHas('[...g.files].map((file) => file.webkitRelativePath)', ['album/may/a.txt'])
})

test('a text field offers its suggestions, and the side button of the mouse goes back', async () => {
  await show('<input id=a list=l value=м><datalist id=l><option>Тверь<option>Минск</datalist>')
  await click(0, 1, 290)
  const list = surfaceFrame().locator('select')
  await soon(async () =>
    expect(await list.evaluate((select) => [select.matches(':open'), select.textContent])).toEqual([true, 'Минск']),
  )
  await xdotool('key', 'Down', 'Return')
  await webHas('a.value', 'Минск')

  await inWeb('location.hash = "later"')
  await soon(() => expect(view.canGoBack()).toBe(true))
  await click(5, 8)
  await webHas('location.hash', '')
})

test('the developer tools fill their place and open at the element that was clicked', async () => {
  await show('<p></p><p id=wanted></p>')
  const hit = new Promise((done) => view.surface.on('contextMenu', done))
  await click(1, 3)
  await hit
  const tools = await view.openDevTools(HANDLERS)
  view.surface.unmount()
  tools.surface.mount(window)
  tools.surface.setBounds({ ...HOLE, width: 700 })
  view.surface.inspect(tools)
  const chosen = `(function find(root) {
    const inside = [...root.querySelectorAll('*')].map(({ shadowRoot }) => (shadowRoot ? find(shadowRoot) : ''))
    return (root.querySelector('li.selected')?.textContent ?? '') + inside.join('')
  })(document)`
  await soon(async () => expect(await tools.mainFrame(WORLD)?.evaluate(chosen)).toContain('wanted'))
  await soon(async () => expect(await shownColour()).toMatch(/^700x400 /))
})

test('find goes through inline elements and frames, and leaves out what is hidden', async () => {
  const inner = address('ёж', site.replace('127.0.0.1', 'localhost'))
  await show(`<p>Ё<b>ж</b> и ёж</p><p style=display:none>ёж</p><p>ё</p><p>ж</p><iframe src="${inner}"></iframe>`)
  const step = (forward: boolean, next: boolean) => {
    const found = new Promise((done) => view.surface.on('found', done))
    view.surface.find('ёж', { forward, next })
    return found
  }
  // The frame of another site has a process of its own, which may come after the page has loaded.
  await soon(async () => expect(await step(true, false)).toEqual({ active: 1, total: 3 }))
  expect([await step(false, true), await step(true, true)]).toEqual([3, 1].map((active) => ({ active, total: 3 })))
  await webHas('CSS.highlights.size', 2)
  view.surface.stopFind({ keepSelection: true })
  await webHas('[String(getSelection()), CSS.highlights.size]', ['Ёж', 0])
})

test('a view follows its bounds, rests while hidden, and lives on in a window of its own', async () => {
  await show('<title>Вход</title><input id=a><script>onbeforeunload = (event) => event.preventDefault()</script>')
  view.surface.setBounds({ ...HOLE, width: 500 })
  await soon(async () => expect(await shownColour()).toBe('500x400 18,52,87'))
  view.surface.setVisible(false)
  await webHas('document.visibilityState', 'hidden')
  expect(Buffer.from((await view.surface.capture()) ?? []).toString('latin1', 6, 10)).toBe('JFIF')

  view.surface.setVisible(true)
  // As after the click that opens it.
  await click(0)
  const active = await xdotool('getactivewindow')
  const mayLeave = vi.fn(async () => true).mockResolvedValueOnce(false)
  // The window manager makes the window active before its page has the keyboard.
  const typable = new Promise<void>((done) => view.surface.on('focus', done))
  const own = (await desktop.web()).openWindow(view, { title: 'Окно', width: 420, height: 360, mayLeave })
  await webHas('innerWidth', own.contentSize().width)
  await soon(async () => expect(await xdotool('getactivewindow')).not.toBe(active))
  expect(desktop.windows.list()).toEqual([window])
  await soon(async () => expect(await application.locator('iframe').count()).toBe(0))

  await typable
  const used = new Promise((done) => view.surface.on('gesture', done))
  await xdotool('key', 'a')
  await used
  own.close()
  await soon(() => expect(mayLeave).toHaveBeenCalledTimes(1))
  expect(view.isClosed()).toBe(false)
  await soon(() => {
    // The browser overlooks a click that comes before it has taken in the refusal of the last one.
    own.close()
    expect(view.isClosed()).toBe(true)
  })
})

test('a size that is set while a picture is taken holds', async () => {
  await show('')
  view.surface.setVisible(false)
  const taken = view.surface.capture()
  await new Promise(setImmediate)
  view.surface.setBounds({ ...HOLE, width: 700 })
  view.surface.setVisible(true)
  await taken
  await webHas('innerWidth', 700)
  await soon(async () => expect(await shownColour()).toBe('700x400 18,52,87'))
})
