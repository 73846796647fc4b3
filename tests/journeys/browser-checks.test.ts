// Saved checks in the real application: a browser of its own fills in a form and proves what came of it.

import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import type { BrowserCheckRun, BrowserCheckStart, CheckStep } from '#shared/browser'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, workspace } from './support/terminal.ts'

const journey = createJourney({ shared: true })
const cookies: (string | undefined)[] = []
let site = ''
let page: Page

const FORM = `<form action="/done"><label>Почта <input name="mail"></label><label>Файл <input type="file" name="file"></label>
  <button>Войти</button></form><a href="/report" download="отчёт.txt">Отчёт</a><a href="http://127.0.0.1:1/">Чужой сайт</a>
  <script>document.cookie = 'seen=1'; document.title = innerWidth</script>`

const server = createServer(({ url = '', headers }, response) => {
  const { pathname, searchParams } = new URL(url, 'http://site')
  if (pathname === '/') cookies.push(headers.cookie)
  response.setHeader('content-type', 'text/html; charset=utf-8')
  if (pathname === '/report') response.end('итог')
  else response.end(`<!doctype html>${pathname === '/done' ? `Здравствуйте, ${searchParams.get('mail')}` : FORM}`)
})

beforeAll(async () => {
  site = `http://localhost:${await listenOn(server)}`
  const pane = { id: 'b', agent: 'browser', title: 'Браузер', browser: { tabs: [{ url: `${site}/` }] } }
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState(workspace('w', journey.place.home, [pane])))
  ;({ page } = await journey.start())
  await vi.waitFor(() => expect(cookies).toHaveLength(1), 60_000)
})
afterAll(() => closeServer(server))

const named = (role: string, name: string) => ({ role, name })

async function runOf(
  steps: CheckStep[],
  given: Partial<Pick<BrowserCheckStart, 'inputs' | 'uploads'>> = {},
): Promise<BrowserCheckRun> {
  const scenario = {
    version: 1 as const,
    id: crypto.randomUUID(),
    title: 'Вход',
    startUrl: `${site}/`,
    allowedOrigins: [site],
    viewport: { width: 390, height: 844, mobile: true },
    steps,
  }
  const runId = crypto.randomUUID()
  await page.evaluate(
    async ([check, id, values]) => {
      const { digest } = await yelto.browserChecksSave(check, '')
      const start = { id, scenarioId: check.id, digest, confirmed: true, ...values }
      await yelto.browserChecksStart(start)
    },
    [scenario, runId, { inputs: {}, uploads: {}, ...given }] as const,
  )
  return vi.waitFor(async () => {
    const { runs } = await page.evaluate(() => yelto.browserChecksList())
    const run = runs.find(({ id }) => id === runId)!
    expect(run.endedAt).toBeGreaterThan(0)
    return run
  }, 60_000)
}

test('a check fills in the form, downloads a file and leaves pictures, but no storage', async () => {
  const file = join(journey.place.home, 'фото.txt')
  writeFileSync(file, 'фото')
  const run = await runOf(
    [
      { kind: 'type', target: named('textbox', 'Почта'), input: 'mail' },
      { kind: 'upload', target: named('button', 'Файл'), input: 'photo' },
      { kind: 'download', target: named('link', 'Отчёт'), filename: 'отчёт.txt' },
      { kind: 'click', target: named('button', 'Войти') },
      { kind: 'assertUrl', url: `${site}/done?mail=anna&file=${encodeURIComponent('фото.txt')}` },
      { kind: 'assertText', text: 'Здравствуйте, anna' },
    ],
    { inputs: { mail: 'anna' }, uploads: { photo: file } },
  )
  expect(run.events.at(-1)).toMatchObject({ state: 'passed' })
  expect(run).toMatchObject({ state: 'passed', assertions: 3 })
  // The user's own tab has the cookie by now.
  expect(cookies).toEqual([undefined, undefined])
  const picture = await page.evaluate((id) => yelto.browserChecksScreenshot(id, 5), run.id)
  expect(picture).toMatch(/^data:image\/png;base64,iVBOR/)
  const partitions = join(journey.place.data, 'app/partitions')
  await vi.waitFor(() =>
    expect(existsSync(partitions) && readdirSync(partitions).filter((name) => name.startsWith('check-'))).toEqual([]),
  )
})

test('a check leaves the allowed sites by no click', async () => {
  const { state, events } = await runOf([
    { kind: 'click', target: named('link', 'Чужой сайт') },
    { kind: 'assertUrl', url: `${site}/elsewhere` },
  ])
  expect(state).toBe('failed')
  expect(events.at(-1)).toMatchObject({ state: 'failed' })
})

test('the dialog reads the elements of the tab', async () => {
  await page.getByRole('button', { name: 'Ещё', exact: true }).click()
  await page.getByText('Проверки приложения').click()
  const dialog = page.getByRole('dialog', { name: 'Проверки приложения' })
  await dialog.getByRole('button', { name: 'Получить элементы текущей вкладки' }).click()
  await dialog
    .getByLabel('Элемент', { exact: true })
    .getByRole('option', { name: 'textbox «Почта»' })
    .waitFor({ state: 'attached' })
  await dialog.getByText('пройдена', { exact: true }).waitFor()
})
