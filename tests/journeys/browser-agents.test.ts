// Agents and the human in one browser pane: who works in which tab, help and take-over, pointing, visual notes.

import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import type { BrowserPaneState } from '#shared/browser'
import type { AgentRun } from '../agents/home.ts'
import { until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { startKeyring, type TestKeyring } from './support/keyring.ts'
import { SETTLED, savedState, workspace } from './support/terminal.ts'

const journey = createJourney({ shared: true })

const PAGE = `<body style="margin:0;background:#123457;color:#fff">
  <form style="margin:40px"><button type=button class="primary" style="width:200px;height:60px">Отправить</button></form>`

let site = ''
let page: Page
let keyring: TestKeyring
const PASSWORD = 'Secr3t-é'
const LOGIN = `<form method=post action=/enter><input name=login><input name=secret type=password><button>Войти</button></form>`
const sent: string[] = []
const server = createServer(async (request, response) => {
  const { url = '', method } = request
  if (method === 'POST') sent.push(new URLSearchParams(await text(request)).get('secret') ?? '')
  response.setHeader('content-type', 'text/html; charset=utf-8')
  response.end(`<!doctype html><title>Страница ${url}</title>${url === '/login' ? LOGIN : PAGE}`)
})

const button = (name: string) => page.getByRole('button', { name, exact: true })
const surface = () => page.locator('iframe[title="Веб-страница"]:visible')
const soon = <T>(check: () => T | Promise<T>) => vi.waitFor(check, 60_000)
const paneState = () => page.evaluate<BrowserPaneState>('lastState')

/** Calls a tool as the program in the agent's pane does; answers its text, or the picture's bytes. */
async function call(agent: string, name: string, args: object = {}): Promise<string> {
  const file = join(journey.place.data, 'mcp', `${agent}.json`)
  const { url } = JSON.parse(readFileSync(file, 'utf8'))
  const response = await fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', accept: 'application/json, text/event-stream' },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } }),
  })
  const answer = await response.text()
  const { result } = JSON.parse(answer.slice(answer.indexOf('{')))
  const [item] = result.content
  return item.data ?? item.text
}

beforeAll(async () => {
  keyring = await startKeyring()
  site = `http://localhost:${await listenOn(server)}`
  const agent = (id: string, title: string) => ({ id, title, agent: 'claude', agentSessionId: randomUUID() })
  const browser = { id: 'b', agent: 'browser', title: 'Браузер', browser: { scope: 'workspace' } }
  const panes = [agent('anna', 'Анна'), agent('boris', 'Борис'), browser]
  journey.place.write('app/settings.json', { ...SETTLED, browserHomepage: `${site}/home` })
  journey.place.write('app/state.json', savedState(workspace('w', journey.agents.project, panes)))
  const git = (...args: string[]) => execFileSync('git', args, { cwd: journey.agents.project, stdio: 'ignore' })
  git('init')
  git('-c', 'user.name=Т', '-c', 'user.email=t@example.invalid', 'commit', '--allow-empty', '-m', 'Начало')
  page = (await journey.start({ env: { ...journey.agents.env, ...keyring.env } })).page
  page.context().setDefaultTimeout(60_000)
  await page.evaluate(() => void yelto.onBrowserState((lastState) => Object.assign(globalThis, { lastState })))
  await until(
    'the agents with their keys',
    () => ['anna', 'boris'].every((id) => existsSync(join(journey.place.data, 'mcp', `${id}.json`))),
    120_000, // as patient as the other waits here
  )
}, 180_000)

afterAll(async () => {
  await closeServer(server)
  await keyring.close()
})

test('the first agent works in the tab that the human sees, the second in one of its own', async () => {
  expect(await call('anna', 'browser_navigate', { url: `${site}/a` })).toContain('Отправить')
  // A picture may come before the page.
  await call('boris', 'browser_wait_for', { text: 'Отправить', seconds: 60 })
  await call('boris', 'browser_screenshot')
  const picture = Buffer.from(await call('boris', 'browser_screenshot'), 'base64')
  const { info, data } = await sharp(picture).raw().toBuffer({ resolveWithObject: true })
  expect([info.width, info.height, ...data.subarray(0, 3)]).toEqual([1280, 800, 0x12, 0x34, 0x57])

  await soon(async () => {
    const { tabs, activeTabId } = await paneState()
    expect(tabs).toMatchObject([
      { id: activeTabId, url: `${site}/a`, agent: { paneId: 'anna' } },
      { url: `${site}/home`, agent: { paneId: 'boris' } },
    ])
  })
})

test('an agent signs in with a saved password that it never gets to see', async () => {
  const login = (args: object) => call('boris', 'browser_login', args)
  await call('boris', 'browser_navigate', { url: `${site}/login` })
  expect(await login({ action: 'save', username: 'u1', password: PASSWORD })).toContain('сохранён')
  const spy = `addEventListener('input', ({ target }) => { document.title = target.value }, true)`
  await call('boris', 'browser_eval', { expression: spy })
  expect(await login({ submit: false })).toContain('Пароль подставлен (u1)')
  const seen = [
    await call('boris', 'browser_snapshot'),
    await call('boris', 'browser_eval', { expression: 'document.title + document.forms[0].secret.value' }),
    await call('boris', 'browser_tabs'),
  ]
  expect(seen.join('\n')).not.toContain(PASSWORD)
  await login({ submit: true })
  await soon(() => expect(sent).toEqual([PASSWORD]))
})

test('what an agent copies is not for the human, who is busy in another page', async () => {
  await call('boris', 'browser_navigate', { url: `${site}/home` })
  const prepare = `const field = document.body.appendChild(document.createElement('textarea'))
    document.querySelector('button').onclick = () => navigator.clipboard.writeText('с кнопки').then(() => field.focus())`
  await call('anna', 'browser_eval', { expression: prepare })
  await surface().click({ position: { x: 100, y: 70 } })
  const clipboard = () => page.evaluate(() => yelto.clipboardRead())
  await soon(async () => expect(await clipboard()).toBe('с кнопки'))

  await call('boris', 'browser_eval', { expression: `navigator.clipboard.writeText('от агента')` })
  await page.keyboard.press('Control+V')
  const value = { expression: `document.querySelector('textarea').value` }
  await soon(async () => expect(await call('anna', 'browser_eval', value)).toContain('с кнопки'))
  // The application gives a slow clipboard up after a while.
  await soon(async () => expect(await clipboard()).toBe('с кнопки'))
  // While his text stands there, the page would stay with him.
  await call('anna', 'browser_eval', { expression: `document.querySelector('textarea').remove()` })
  await call('anna', 'browser_navigate', { url: `${site}/a` })
})

test('an agent waits for the human, who sees why and answers with one button', async () => {
  const reason = 'введите код из письма'
  const asked = call('anna', 'browser_request_human', { reason, timeoutSec: 60 })
  const banner = page.getByRole('alert').filter({ hasText: 'Агент просит помочь' })
  await expect(banner.textContent()).resolves.toMatch(/введите код из письма.*\d+ с/s)
  // Somebody may be writing in the page, which has the keyboard only while there is room for it, also in a low pane.
  const setHeight = (px: string) =>
    page.locator('.browser-pane').evaluate((pane, maxHeight) => Object.assign(pane.style, { maxHeight }), px)
  await setHeight('120px')
  expect((await page.locator('.browser-hole').boundingBox())?.height).toBeGreaterThan(0)
  await setHeight('')
  expect(await call('boris', 'browser_request_human', { reason: 'и мне' })).toContain('человека уже ждёт другой вызов')
  // The engine tells the title of a page some time after its content.
  await soon(async () => expect(await paneState()).toMatchObject({ tabs: [{ title: 'Страница /a' }, {}] }))
  await button('Готово, продолжай').click()
  expect(await asked).toContain(`Страница /a — ${site}/a`)
  await banner.waitFor({ state: 'detached' })
})

test('who takes the pane over ends what the agents do, and keeps them out', async () => {
  const waiting = call('anna', 'browser_wait_for', { text: 'никогда', seconds: 20 })
  await button('Перехватить').click()
  expect(await waiting).toContain('human_took_over')
  expect(await call('boris', 'browser_snapshot')).toContain('управление перехвачено человеком')
  await page.getByRole('button', { name: /^Вы управляете · \d+ с$/ }).waitFor()
})

test('what the human points at is named in the agent’s input, and presses no key there', async () => {
  await page.locator('[data-pane-id="anna"] .xterm-helper-textarea').focus()
  const isHers = ({ args, env }: AgentRun) => env.YELTO_PANE_ID === 'anna' && args.includes('--session-id')
  const run = await until('the agent', () => journey.agents.runs('claude').findLast(isHers))
  const typed = () =>
    run
      .input()
      .map(({ data }) => data)
      .join('')
  const point = async () => {
    await button('Указать элемент').click()
    await page.getByText('Наведите на элемент').waitFor()
    await surface().click({ position: { x: 100, y: 60 } })
  }
  await point()
  const mention = '[браузер p1 · кнопка «Отправить» · '
  await soon(() => expect(typed()).toContain(mention))
  await soon(() => expect(typed().slice(typed().indexOf(mention))).toMatch(/^[^\n\r\x1b]+\] $/))
})

test('a visual note keeps the page before and after, and becomes the draft of a chat', async () => {
  await button('Ещё').last().click()
  await page.getByRole('menuitem', { name: 'Визуальные замечания' }).click()
  const dialog = page.getByRole('dialog', { name: 'Визуальные замечания' })
  await dialog.getByRole('textbox', { name: 'Что исправить' }).fill('Сделай кнопку ниже')
  await dialog.getByLabel('Сохранить локальный снимок').check()
  await button('Добавить в очередь').click()
  await dialog.getByText('Сделай кнопку ниже').waitFor()
  await button('Снять «после» на этой странице').click()
  const pictures = dialog.getByRole('img')
  const widths = () =>
    pictures.evaluateAll((images) => images.map((image) => (image as HTMLImageElement).naturalWidth > 300))
  await soon(async () => expect(await widths()).toEqual([true, true]))
  await dialog.getByLabel('кнопка «Отправить»').check()
  await button('Подготовить пакет').click()
  await soon(async () =>
    expect(await dialog.getByLabel('Текст пакета исправлений').inputValue()).toContain('"text":"Сделай кнопку ниже"'),
  )
})
