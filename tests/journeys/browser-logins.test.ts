// Saved logins in the real window, with a real key ring. The tests go on from one another.

import { readFileSync, statSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import { text } from 'node:stream/consumers'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { createJourney } from './support/journey.ts'
import { startKeyring, type TestKeyring } from './support/keyring.ts'
import { SETTLED, savedState, workspace } from './support/terminal.ts'

const journey = createJourney({ shared: true })

const PASSWORD = 'Secr3t-é'
const ROW = 40
/** A login page whose own scripts try to reach ours, and tell the site what its fields hold. */
const FORM = `<style>body{margin:0}input,button{display:block;box-sizing:border-box;width:300px;height:${ROW}px}</style>
  <form method=post action=/enter><input name=login><input name=secret type=password>
  <button type=button>Войти через Google</button><button>Войти</button></form>
  <script>
    const say = (what) => fetch('/said?' + encodeURIComponent(what))
    onclick = ({ target }) => target.name && say('in ' + target.name)
    oninput = ({ target }) => say(target.name + '=' + target.value)
    onload = () => say('form ' + typeof yeltoAutofill + ' ' + typeof yeltoPost)
  </script>`
const FORM_SHOWN = 'form undefined undefined'

let keyring: TestKeyring
let page: Page
/** What either site has heard, behind its origin. */
const heard: string[] = []

const serve: RequestListener = async (request, response) => {
  const { url = '', method, headers } = request
  const hear = (what: string) => heard.push(`http://${headers.host} ${what}`)
  response.setHeader('content-type', 'text/html; charset=utf-8')
  if (url.startsWith('/said?')) hear(decodeURIComponent(url.slice('/said?'.length)))
  if (method === 'POST') {
    const sent = new URLSearchParams(await text(request))
    hear(`sent ${sent.get('login')}:${sent.get('secret')}`)
    response.writeHead(303, { location: sent.get('secret') === PASSWORD ? '/home' : '/login' })
  }
  if (url === '/closed' && headers.authorization) hear(`basic ${Buffer.from(headers.authorization.slice(6), 'base64')}`)
  else if (url === '/closed') response.writeHead(401, { 'www-authenticate': 'Basic realm="store"' })
  response.end(url === '/login' ? FORM : 'Привет')
}
const servers = [createServer(serve), createServer(serve)]
/** Two origins of one host, each in a pane of its own. */
const origins = { own: '', other: '' }
type Site = keyof typeof origins

const pane = (site: Site) => page.locator(`[data-pane-id="${site}"]`)
const offer = (site: Site) => pane(site).getByRole('dialog', { name: 'Сохранить пароль' })
const hears = (site: Site, what: string) =>
  vi.waitFor(() => expect(heard).toContain(`${origins[site]} ${what}`), 30_000)

/** A pane's note goes by itself, so the page keeps all that it has shown. */
const noted = (note: string) =>
  vi.waitFor(async () => expect(await page.evaluate('[...notes]')).toContain(note), 30_000)

function keepNotes() {
  const notes = new Set<string | null>()
  Object.assign(globalThis, { notes })
  new MutationObserver(() => {
    for (const note of document.querySelectorAll('.browser-note')) notes.add(note.textContent)
  }).observe(document.body, { subtree: true, childList: true, characterData: true })
}

async function go(site: Site, path: string) {
  heard.length = 0
  await page.evaluate(([id, url]) => yelto.browserNavigate(id!, url!), [site, origins[site] + path])
}

async function logIn(site: Site, secret: string) {
  await go(site, '/login')
  await hears(site, FORM_SHOWN)
  const hole = (await pane(site).locator('.browser-hole').boundingBox())!
  for (const [row, [name, value]] of Object.entries({ login: 'u1', secret }).entries()) {
    // A click before the page's first picture is lost.
    await vi.waitFor(
      async () => {
        await page.mouse.click(hole.x + 20, hole.y + row * ROW + 20)
        expect(heard).toContain(`${origins[site]} in ${name}`)
      },
      { timeout: 30_000, interval: 200 },
    )
    await page.keyboard.insertText(value)
    await hears(site, `${name}=${value}`)
  }
  heard.length = 0
  await page.keyboard.press('Enter')
  await hears(site, `sent u1:${secret}`)
}

async function choose(site: Site, item: string) {
  await go(site, '/login')
  await hears(site, FORM_SHOWN)
  await pane(site).getByRole('button', { name: 'Войти сохранённым паролем' }).click()
  await page.getByRole('menuitem', { name: item }).click()
}

beforeAll(async () => {
  keyring = await startKeyring()
  const [own, other] = await Promise.all(servers.map(async (server) => `http://127.0.0.1:${await listenOn(server)}`))
  Object.assign(origins, { own, other })
  const panes = Object.entries(origins).map(([id, url]) => ({
    id,
    agent: 'browser',
    title: 'Браузер',
    browser: { scope: 'workspace', tabs: [{ url }] },
  }))
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState(workspace('w', journey.place.home, panes)))
  page = (await journey.start({ env: keyring.env })).page
  await page.evaluate(keepNotes)
  for (const site of ['own', 'other'] as const) await pane(site).locator('.browser-hole').waitFor()
})

afterAll(() => Promise.all([keyring.close(), ...servers.map(closeServer)]))

test('only a login that the site accepted is offered, and it is kept sealed', async () => {
  await logIn('other', 'wrong')
  await hears('other', FORM_SHOWN)
  await logIn('own', PASSWORD)
  await offer('own')
    .getByText(`Сохранить пароль для ${origins.own.slice('http://'.length)} (u1)?`)
    .waitFor()
  // The offer of the other pane would have come first.
  expect(await offer('other').count()).toBe(0)

  await offer('own').getByRole('button', { name: 'Сохранить' }).click()
  await offer('own').waitFor({ state: 'detached' })
  const { path } = (await page.evaluate(() => yelto.browserLoginsStatus()))!
  const stored = await vi.waitFor(() => readFileSync(path, 'utf8'), 30_000)
  expect(JSON.parse(stored)).toMatchObject({ encrypted: true, items: [{ origin: origins.own, username: 'u1' }] })
  for (const form of [PASSWORD, Buffer.from(PASSWORD).toString('base64')]) {
    expect(stored).not.toContain(form)
    expect(journey.application.log()).not.toContain(form)
  }
  expect(statSync(path).mode & 0o777).toBe(0o600)
})

test('the menu fills the login in on its own origin, and on no other', async () => {
  await choose('own', 'Только заполнить, не входить')
  await noted('Подставлен вход u1. Нажмите «Войти».')
  await hears('own', `secret=${PASSWORD}`)

  await choose('own', 'u1')
  await noted('Подставлен вход u1 — форма отправлена.')
  await hears('own', `sent u1:${PASSWORD}`)

  await choose('other', 'u1')
  await noted(`Не вышло: для ${origins.other} сохранённого входа нет`)
  expect(heard.filter((line) => line.startsWith(`${origins.other} `))).toEqual([`${origins.other} ${FORM_SHOWN}`])
})

test('a saved login answers an HTTP question', async () => {
  await go('own', '/closed')
  await pane('own').getByRole('button', { name: 'Войти как u1' }).click()
  await hears('own', `basic u1:${PASSWORD}`)
})

test('the settings show a password on request, keep it through an edit, and delete it', async () => {
  await choose('own', 'Все пароли…')
  const row = page.getByRole('list', { name: 'Сохранённые пароли' }).getByRole('listitem')
  await row.getByRole('button', { name: 'Изменить' }).click()
  await page.getByLabel('Заметка').fill('стенд')
  await page.getByLabel('Заметка').press('Enter')
  await row.getByText('•••••••• · стенд · входов:').waitFor()
  await row.getByRole('button', { name: 'Показать пароль' }).click()
  await row.getByText(PASSWORD).waitFor()

  await row.getByRole('button', { name: 'Удалить запись' }).click()
  await row.getByRole('button', { name: 'Удалить', exact: true }).click()
  await page.getByText('Паролей пока нет.').waitFor()
})
