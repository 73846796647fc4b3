// What a user with a real keyboard, mouse and desktop must never meet: the browser that draws our windows.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { filmRow, onScreen, untilTypable } from './support/screen.ts'
import { SETTLED, savedState, screenShows, shellPane, workspace } from './support/terminal.ts'

const journey = createJourney({ shared: true })
const PREFERENCES = 'app/browser/Default/Preferences'
const CHOOSER = 'Выберите папку'
/** The surfaces of the light theme; the browser's own blank window is #f6f5f4 or white, the default theme is black. */
let surfaces: string[]

const xdotool = (...args: (string | number)[]) => onScreen(journey.display, 'xdotool', ...args.map(String))
const xprop = (...args: string[]) => onScreen(journey.display, 'xprop', ...args)

/** The window with this title, once it has the keyboard. */
const activeWindow = (title: string) =>
  until(`the window "${title}"`, async () => {
    // There is no active window between two of them.
    const found = await xdotool('getactivewindow', 'getwindowname').catch(() => '')
    return found === title && xdotool('getactivewindow')
  })

/** Menus, bubbles and bars of the browser are windows of the screen too. */
const windowsInSight = async () => (await xdotool('search', '--onlyvisible', '--name', '')).split('\n').length

async function openChooser() {
  const { page, pageWith } = journey.application
  const picked = page.evaluate(() => yelto.pickFolder())
  const id = await activeWindow(CHOOSER)
  const chooser = await pageWith('/dialog')
  // A window whose page takes long is shown without it.
  await chooser.getByRole('listbox').waitFor()
  return { picked, id, chooser }
}

/** Presses the keys, and returns when the page has heard the one that follows them. */
async function pressAll(page: Page, keys: string[]) {
  await page.evaluate(`heard = false; addEventListener('keyup', ({ key }) => (heard ||= key === 'Pause'), true)`)
  await xdotool('key', '--delay', 40, ...keys, 'Pause')
  await page.waitForFunction('heard')
}

async function copy(text: string) {
  const env = { ...process.env, DISPLAY: journey.display }
  const owner = spawn('xclip', ['-quiet', '-selection', 'clipboard'], { env })
  onTestFinished(() => void owner.kill('SIGKILL'))
  owner.stdin.end(text)
  await once(owner.stderr, 'data')
  await until('the copy', async () => {
    // Until `xclip` owns the clipboard, reading it fails.
    return (await onScreen(journey.display, 'xclip', '-o', '-selection', 'clipboard').catch(() => '')) === text
  })
  return owner
}

beforeAll(async () => {
  const { place } = journey
  // After a full screen the page would be drawn smaller, and the driver's clicks would miss.
  place.write('app/settings.json', { ...SETTLED, themeId: 'light', scaleOnShrink: false })
  place.write('app/state.json', savedState(workspace('ws', place.home, [shellPane('t1')])))
  const { page, quit } = await journey.start()
  await page.locator('.light-ui .xterm').waitFor()
  surfaces = await page.evaluate(() =>
    ['--bg', '--pane', '--term'].map((name) => document.documentElement.style.getPropertyValue(name)),
  )
  await activeWindow('YeltoCode')
  await quit()
  // As an earlier version left it after a slip of the wheel.
  const preferences = JSON.parse(readFileSync(join(place.data, PREFERENCES), 'utf8'))
  preferences.partition = { per_host_zoom_levels: { x: { 'yelto.invalid': { zoom_level: 2.2239 } } } }
  place.write(PREFERENCES, preferences)
})

test('a window appears once, in its place, in the theme, at 100 %, under our name and icon', async () => {
  const film = await filmRow(journey.display, 500)
  const { page } = await journey.start()
  const id = await activeWindow('YeltoCode')
  await screenShows(page, 't1', /[$#]$/)
  const frames = await film.stop()
  expect(new Set(frames.map(({ left, right }) => `${left}..${right}`)).size).toBe(1)
  expect(frames.filter(({ color }) => !surfaces.includes(color))).toEqual([])
  expect(await page.evaluate('devicePixelRatio')).toBe(1)
  const properties = await xprop('-id', id)
  expect(properties).toContain('WM_CLASS(STRING) = "yeltocode", "YeltoCode"')
  // The title at the moment when the window manager took the window.
  expect(properties).toContain('_OB_APP_TITLE(UTF8_STRING) = "YeltoCode"')
  expect(properties).toContain('Icon (128 x 128)')
})

test.each(['the main window', 'a dialog'])('no key, click or wheel reaches the browser in %s', async (where) => {
  const dialog = where === 'a dialog' ? await openChooser() : undefined
  const page = dialog?.chooser ?? journey.application.page
  const id = dialog?.id ?? (await activeWindow('YeltoCode'))
  const look = async () => [await windowsInSight(), await page.evaluate('devicePixelRatio'), page.url()]
  await xdotool('mousemove', '--window', id, 100, 400, 'click', 1)
  const before = await look()
  expect(await page.evaluate('history.length')).toBe(1)
  // As every tooltip adds one. Next to a passive listener the browser would no longer ask the page everywhere.
  await page.evaluate(`addEventListener('wheel', () => {}, { passive: true })`)

  // The page does not see Ctrl go down while another window has the focus.
  const other = spawn('xmessage', ['-geometry', '-0-0', 'other'], {
    env: { ...process.env, DISPLAY: journey.display },
  })
  onTestFinished(() => void other.kill())
  await activeWindow('xmessage')
  await xdotool('keydown', 'ctrl', 'click', 4, 'keyup', 'ctrl')
  other.kill()
  await activeWindow(dialog ? CHOOSER : 'YeltoCode')
  await xdotool('click', 8, 'click', 3)
  const withCtrl = ['plus', 'p', 'f', 's', 'u', 'h', 'shift+Delete', 'shift+a', 'shift+j', 'shift+o']
  await pressAll(page, [...withCtrl.map((key) => `ctrl+${key}`), 'Menu', 'F7', 'XF86Search'])
  expect(await look()).toEqual(before)

  if (!dialog) return
  await xdotool('key', 'Escape')
  expect(await dialog.picked).toBeNull()
})

test('the chooser belongs to its window, and a folder is found, made and chosen with the keyboard', async () => {
  const { home } = journey.place
  for (let n = 1; n <= 1000; n++) mkdirSync(join(home, 'many', `folder ${n}`), { recursive: true })
  mkdirSync(join(home, 'many/.hidden'))
  const owner = await activeWindow('YeltoCode')
  const { picked, id, chooser } = await openChooser()
  const selected = (name: string) => chooser.getByRole('option', { name, exact: true, selected: true }).waitFor()
  expect(await xprop('-id', id, 'WM_TRANSIENT_FOR')).toContain(`0x${Number(owner).toString(16)}`)
  expect(await chooser.locator('html').getAttribute('class')).toBe('light-ui')

  await untilTypable(chooser, '[role=listbox]')
  await xdotool('key', 'm', 'Return')
  await chooser.getByRole('option', { name: 'folder 1', exact: true }).waitFor()
  await xdotool('key', 'End')
  await selected('folder 1000')
  await xdotool('key', 'Home')
  await selected('folder 1')
  await chooser.getByLabel('Показывать скрытые').check()
  await chooser.getByRole('option', { name: '.hidden' }).waitFor()

  await chooser.getByRole('button', { name: 'Новая папка' }).click()
  await untilTypable(chooser, 'input')
  await xdotool('type', 'folder 5\n')
  await chooser.getByText('Папка не создана: это имя уже занято.').waitFor()
  await xdotool('type', 'b\n')
  await selected('folder 5b')
  await xdotool('key', 'Tab', 'Tab', 'Tab', 'Return')
  expect(await picked).toBe(join(home, 'many/folder 5b'))
})

test('F11 fills the screen without a word of the browser, and gives the window back as it was', async () => {
  const id = await activeWindow('YeltoCode')
  const geometry = () => xdotool('getwindowgeometry', id)
  const before = await geometry()
  const session = await journey.application.page.context().newCDPSession(journey.application.page)
  await xdotool('key', 'F11')
  await until('the full screen', async () => (await geometry()).includes('1400x900'))
  // The browser shows its hint only in a full screen of its own making.
  expect((await session.send('Browser.getWindowForTarget')).bounds.windowState).toBe('normal')
  await xdotool('key', 'F11')
  await expect.poll(geometry).toBe(before)
})

test('a program that does not give out what was copied costs one paste, and the user is told', async () => {
  const { page } = journey.application
  await activeWindow('YeltoCode')
  const terminal = page.locator('.xterm-helper-textarea')
  const silent = await copy('lost')
  silent.kill('SIGSTOP')
  await terminal.focus()
  await xdotool('key', 'ctrl+v')
  await page.getByRole('alertdialog', { name: 'Вставить не удалось' }).getByRole('button').click()
  await copy('second-copy')
  await terminal.focus()
  await xdotool('key', 'ctrl+v')
  await screenShows(page, 't1', 'second-copy')

  // In a text field it is the browser that pastes, and the page stands still meanwhile.
  const silentAgain = await copy('lost')
  silentAgain.kill('SIGSTOP')
  await page.evaluate(
    `document.body.appendChild(Object.assign(document.createElement('input'), { id: 'field' })).focus()`,
  )
  await pressAll(page, ['ctrl+v'])
  await copy('third-copy')
  await xdotool('key', 'ctrl+v')
  await page.waitForFunction(`field.value === 'third-copy'`)
})

test('the box about a page that hangs goes when the page answers again', async () => {
  const { page, pageWith, pages } = journey.application
  const session = await page.context().newCDPSession(page)
  await session.send('Runtime.evaluate', { expression: 'setTimeout(() => { for (;;); })' })
  await (await pageWith('/dialog')).getByText('Окно приложения не отвечает.').waitFor()
  await session.send('Runtime.terminateExecution')
  await until('the end of the box', () => pages().every((each) => !each.url().includes('/dialog')))
})
