// A browser pane in the real window with a site of its own, as its user meets it.

import { createServer } from 'node:http'
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { until } from './support/application.ts'
import { answerBox } from './support/dialogs.ts'
import { createJourney } from './support/journey.ts'
import { onScreen } from './support/screen.ts'
import { SETTLED, savedState, shellPane, workspace } from './support/terminal.ts'

const journey = createJourney({ shared: true })

/** Tells the site of its clicks, keys and typed text. */
const PAGE = `<body style="margin:0;background:#123457;color:#fff">
  <input style="position:fixed;inset:0;width:100%;height:50%;opacity:.2"><p style="margin-top:55vh">${'да '.repeat(17)}
  <script>
    const say = (what) => fetch('/said?' + encodeURIComponent(what))
    onclick = () => {
      say('click')
      if (location.pathname === '/public') fetch('http://127.0.0.1:' + location.port + '/said?neighbour', { mode: 'no-cors' })
    }
    onkeydown = ({ code }) => say(code)
    oninput = ({ target }) => say('typed ' + target.value)
    if (location.pathname === '/draft') onbeforeunload = (event) => event.preventDefault()
  </script>`
const CLICK_AGAIN_MS = 5000
/** Too long for a name server, so none is asked or waited for. */
const UNKNOWN_NAME = `${'n'.repeat(64)}.invalid`
const LOGIN = `Basic ${btoa('u1:secret')}`

let site = ''
let page: Page
const requests: string[] = []
const said: string[] = []

const server = createServer(({ url = '', headers }, response) => {
  response.setHeader('content-type', 'text/html; charset=utf-8')
  if (url.startsWith('/said?')) said.push(decodeURIComponent(url.slice(6)))
  else if (url !== '/favicon.ico') requests.push(url)
  // For the engine the page is one of a public site, and its other name another service of this machine.
  if (url === '/public') response.setHeader('content-security-policy', 'treat-as-public-address')
  if (url.startsWith('/closed') && headers.authorization !== LOGIN) {
    if (headers.authorization) said.push('wrong login')
    response.writeHead(401, { 'www-authenticate': Buffer.from('Basic realm="Склад"').toString('latin1') })
    response.end(Buffer.from('<title>Отказано</title>'))
  } else response.end(`<!doctype html><title>Страница ${url.split('?')[0]}</title>${PAGE}`)
})

const soon = <T>(check: () => T | Promise<T>) => vi.waitFor(check, 60_000)
const surface = (window = page) => window.locator('iframe[title="Веб-страница"]:visible')
const address = () => page.getByRole('textbox', { name: 'Адрес или поиск' })
const button = (name: string, window = page) => window.getByRole('button', { name, exact: true })
const hasKeyboard = (element: Locator) =>
  soon(async () => expect(await element.evaluate((node) => node === document.activeElement)).toBe(true))

/** Waits until the active tab, as the main process tells it, has these values. */
const tabIs = (wanted: object, count?: number) =>
  soon(async () => {
    const { tabs, activeTabId } = await page.evaluate<{ tabs: { id: string }[]; activeTabId: string }>('lastState')
    expect(tabs.find(({ id }) => id === activeTabId)).toMatchObject({ loading: false, ...wanted })
    if (count) expect(tabs).toHaveLength(count)
  })

const colourOf = (picture: Locator) =>
  picture.evaluate((source: HTMLCanvasElement) => {
    const context = new OffscreenCanvas(1, 1).getContext('2d')!
    context.drawImage(source, 30 - source.clientWidth, 30 - source.clientHeight)
    return [...context.getImageData(0, 0, 1, 1).data.slice(0, 3)]
  })
const PAGE_COLOUR = [18, 52, 87].map((value) => expect.closeTo(value, -1))

const liesOverHole = (window = page) =>
  soon(async () => {
    const [shown, hole] = await Promise.all([
      surface(window).boundingBox(),
      window.locator('.browser-hole:visible').boundingBox(),
    ])
    for (const side of ['x', 'y', 'width', 'height'] as const)
      expect(Math.abs(shown![side] - hole![side])).toBeLessThan(1)
    const canvas = surface(window).contentFrame().locator('canvas')
    expect(await canvas.boundingBox()).toEqual(shown)
    expect(await colourOf(canvas)).toEqual(PAGE_COLOUR)
  })

async function clickPage(window = page) {
  await liesOverHole(window)
  said.length = 0
  // A new page takes no clicks before it has painted, and the picture may still be that of the one before.
  await soon(async () => {
    await surface(window).click({ position: { x: 80, y: 20 } })
    await until('the click in the page', () => said.includes('click'), CLICK_AGAIN_MS)
  })
}

async function go(typed: string) {
  await page.locator('.browser-url').click()
  await address().fill(typed)
  await address().press('Enter')
}

/** A letter of the Russian layout on its physical key. */
async function pressRussian(key: string, code: string, modifiers: { alt?: boolean } = {}) {
  const session = await page.context().newCDPSession(page)
  const press = { key, code, modifiers: modifiers.alt ? 3 : 2, windowsVirtualKeyCode: code.charCodeAt(3) }
  for (const type of ['rawKeyDown', 'keyUp'] as const) await session.send('Input.dispatchKeyEvent', { type, ...press })
  await session.detach()
}

beforeAll(async () => {
  site = `localhost:${await listenOn(server)}`
  const browser = { id: 'b', agent: 'browser', title: 'Браузер', browser: { scope: 'workspace' } }
  journey.place.write('app/settings.json', {
    ...SETTLED,
    scaleOnShrink: false,
    browserHomepage: `http://${site}/home`,
    browserSearchUrl: `http://${site}/s?q=%s`,
    hotkeys: { 'new-shell': 'Ctrl+Alt+K' },
  })
  journey.place.write('app/state.json', savedState(workspace('w', journey.place.home, [shellPane('t'), browser])))
  page = (await journey.start()).page
  page.context().setDefaultTimeout(60_000)
  await page.evaluate(() => void yelto.onBrowserState((lastState) => Object.assign(globalThis, { lastState })))
  await liesOverHole()
}, 180_000)

afterAll(() => closeServer(server))

test('the address field tells addresses from words, and runs no script', async () => {
  await go(`${site}/a`)
  await tabIs({ url: `http://${site}/a`, title: 'Страница /a' })
  await go('два слова')
  await tabIs({ url: `http://${site}/s?q=%D0%B4%D0%B2%D0%B0%20%D1%81%D0%BB%D0%BE%D0%B2%D0%B0` })
  await go('javascript:say("script")')
  await button('Назад').click()
  await tabIs({ url: `http://${site}/a` })
  expect(said).not.toContain('script')

  await go(UNKNOWN_NAME)
  await tabIs({ url: `http://${site}/s?q=${UNKNOWN_NAME}` })
  await liesOverHole()

  await go('http://xn--e1aybc.xn--p1ai:1/')
  await page.getByRole('alert').getByText('Страница не открылась').waitFor()
  expect(await page.locator('.browser-url').textContent()).toBe('не защищенотест.рф:1')
  await surface().waitFor({ state: 'detached' })
  await go(`${site}/a`)
  await tabIs({ title: 'Страница /a' })
})

test('under a menu the page is a still picture, and comes back alive', async () => {
  await liesOverHole()
  await button('Ещё').click()
  await surface().waitFor({ state: 'detached' })
  await soon(async () => expect(await colourOf(page.locator('.browser-hole img'))).toEqual(PAGE_COLOUR))
  await page.getByRole('menuitem', { name: '+', exact: true }).click()
  await page.getByRole('menuitem', { name: '110%' }).waitFor()
  await page.keyboard.press('Escape')
  await page.locator('.browser-zoom').click()
  await page.locator('.browser-zoom').waitFor({ state: 'detached' })

  await page.locator('[data-pane-id="t"] .xterm').click()
  await page.locator('.pane-frame.active[data-pane-id="t"]').waitFor()
  await clickPage()
  await page.locator('.pane-frame.active[data-pane-id="b"]').waitFor()
})

test('in a Russian layout the keys of the page lead to the address, to tabs and to the search', async () => {
  await clickPage()
  await pressRussian('д', 'KeyL')
  await hasKeyboard(address())
  expect(await page.evaluate(() => getSelection()?.toString())).toBe(`http://${site}/a`)
  await pressRussian('а', 'KeyF')
  await hasKeyboard(page.getByRole('textbox', { name: 'Найти на странице' }))
  await page.keyboard.insertText('а')
  await page.getByText('1/17').waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('2/17').waitFor()

  await clickPage()
  await pressRussian('е', 'KeyT')
  await tabIs({ title: 'Страница /home' }, 2)
  await hasKeyboard(address())
  await button('Закрыть поиск').click()
  await clickPage()
  await address().waitFor({ state: 'detached' })
  await pressRussian('ц', 'KeyW')
  await tabIs({ title: 'Страница /a' }, 1)
  await clickPage()
  await pressRussian('ц', 'KeyW')
  await pressRussian('л', 'KeyK', { alt: true })
  await soon(async () => expect(await page.locator('.pane-frame').count()).toBe(3))
  await liesOverHole()
  await page
    .locator('.pane-frame:not([data-pane-id="t"], [data-pane-id="b"])')
    .getByRole('button', { name: /^Закрыть/ })
    .click()
  await soon(async () => expect(await page.locator('.pane-frame').count()).toBe(2))
  await tabIs({ title: 'Страница /a' }, 1)
  expect(said).not.toContain('KeyK')
})

test('F11 gives the pane the screen, and Escape in the address field takes it back', async () => {
  await clickPage()
  await onScreen(journey.display, 'xdotool', 'key', 'F11')
  await soon(async () =>
    expect(await page.locator('.browser-pane').boundingBox()).toEqual({ x: 0, y: 0, width: 1400, height: 900 }),
  )
  await liesOverHole()
  await page.keyboard.press('Control+l')
  await hasKeyboard(address())
  await page.keyboard.press('Escape')
  await page.locator('.browser-pane:not(.fullscreen)').waitFor()
  await until('the window', () => page.evaluate(() => innerHeight < 900))
  await address().press('Escape')
  await address().waitFor({ state: 'detached' })
  await hasKeyboard(surface())
  await liesOverHole()
})

test('a public site reaches this machine only after the user has allowed it', async () => {
  const question = page.getByRole('dialog', { name: 'Доступ к локальной сети' })
  await go(`${site}/public`)
  await tabIs({ title: 'Страница /public' })
  await clickPage()
  await question.getByText(/Сайт localhost:\d+ хочет обращаться к программам/).waitFor()
  expect(said).not.toContain('neighbour')
  const cutOff = await question.evaluate((strip) => {
    strip.style.width = '215px'
    const { left, right } = strip.getBoundingClientRect()
    const sides = [...strip.querySelectorAll('button')].map((each) => each.getBoundingClientRect())
    strip.style.width = ''
    return sides.filter((side) => side.left < left || side.right > right).length
  })
  expect(cutOff).toBe(0)
  await button('Разрешить').click()
  await question.waitFor({ state: 'detached' })
  await clickPage()
  await soon(() => expect(said).toContain('neighbour'))
})

test('a page that asks to stay ends only when the user leaves it, with its tab or with the window', async () => {
  await go(`${site}/draft`)
  await tabIs({ title: 'Страница /draft' })
  await clickPage()
  // The driver would answer in the place of the application.
  page.on('dialog', () => {})
  await onScreen(journey.display, 'xdotool', 'key', 'alt+F4')
  expect(await answerBox(journey.application, 'Остаться')).toContain('Покинуть сайт?')
  await clickPage()
  await pressRussian('е', 'KeyT')
  await tabIs({ title: 'Страница /home' }, 2)
  await address().press('Escape')
  await button('Закрыть вкладку').first().dblclick()
  expect(await answerBox(journey.application, 'Остаться')).toContain('Покинуть сайт?')
  await tabIs({ title: 'Страница /draft' }, 2)
  await button('Закрыть вкладку').first().click()
  await answerBox(journey.application, 'Покинуть')
  await tabIs({ title: 'Страница /home' }, 1)
})

test('a site that wants a login asks until it is right, or shows its refusal', async () => {
  const strip = page.getByRole('form', { name: 'Вход на сайт' })
  async function signIn(password: string) {
    await strip.getByPlaceholder('Логин').fill('u1')
    await strip.getByPlaceholder('Пароль').fill(password)
    await strip.getByPlaceholder('Пароль').press('Enter')
  }
  await go(`${site}/closed`)
  await strip.getByText(/Сайт localhost.* просит войти \(«Склад»\)/).waitFor()
  await button('Отмена').click()
  await tabIs({ title: 'Отказано' })

  await button('Обновить').click()
  await signIn('wrong')
  await soon(() => expect(said).toContain('wrong login'))
  await soon(async () => expect(await strip.getByPlaceholder('Пароль').inputValue()).toBe(''))
  await signIn('secret')
  await tabIs({ title: 'Страница /closed' })
})

test('a window of the canvas that lies over the page turns it into a picture, until it is gone', async () => {
  async function layOut(name: string) {
    await button('Действия воркспейса').click()
    await page.getByRole('menuitemcheckbox', { name }).click()
  }
  await layOut('Холст')
  const head = page.locator('.pane-window[data-pane-id="t"] .pane-head')
  await head.waitFor()
  await page.locator('.browser-bar .pane-grip').click()
  await liesOverHole()
  const [from, hole] = await Promise.all([head.boundingBox(), page.locator('.browser-hole').boundingBox()])
  await page.mouse.move(from!.x + from!.width / 2, from!.y + 18)
  await page.mouse.down()
  await page.mouse.move(hole!.x + hole!.width / 2, hole!.y + 40, { steps: 5 })
  await page.locator('.browser-hole img').waitFor()
  await surface().waitFor({ state: 'detached' })
  await page.mouse.up()
  await head.getByRole('button', { name: /^Закрыть/ }).click()
  await clickPage()
  await layOut('Сплиты')
})

test('on the main canvas the page lies in its window there, and goes back to its workspace', async () => {
  await button('Ещё').click()
  await page.getByRole('menuitem', { name: 'На главный холст' }).click()
  await page.getByText('Главный холст').first().click()
  await page.locator('.main-canvas .browser-hole').waitFor()
  await clickPage()
  await page.getByText('w', { exact: true }).locator('visible=true').first().click()
  await page.locator('.main-canvas .browser-hole:visible').waitFor({ state: 'detached' })
  await clickPage()
})

test('a profile made in the settings has cookies and logins of its own', async () => {
  const choose = async (name: string) => {
    await page.getByRole('button', { name: /^Профиль браузера/ }).click()
    await page.getByRole('menu').getByText(name).click()
  }
  await choose('Управление профилями…')
  await page.getByPlaceholder('Имя нового профиля').fill('Работа')
  await page.keyboard.press('Enter')
  await button('по умолчанию').waitFor()
  await surface().waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')
  await choose('Работа')
  await button('Профиль браузера: Работа').waitFor()
  await page.getByRole('form', { name: 'Вход на сайт' }).waitFor()
})

test('the page follows its workspace into another window and back, with what was typed', async () => {
  await go(`${site}/form`)
  await tabIs({ title: 'Страница /form' })
  await clickPage()
  await page.keyboard.type('a')
  await soon(() => expect(said).toContain('typed a'))
  requests.length = 0

  await button('Действия воркспейса').click()
  await page.getByRole('menuitem', { name: 'Отдельное окно' }).click()
  const popout = await journey.application.pageWith('popout')
  await liesOverHole(popout)
  await page.evaluate(() => yelto.browserAttach('b', { tabs: [], activeIndex: 0 }))
  await popout.getByText('Браузер показан в другом окне').waitFor()
  await surface(popout).waitFor({ state: 'detached' })
  await button('Показать здесь', popout).click()
  await clickPage(popout)
  await popout.keyboard.press('End')
  await popout.keyboard.type('b')
  await soon(() => expect(said).toContain('typed ab'))
  expect(requests).toEqual([])
})
