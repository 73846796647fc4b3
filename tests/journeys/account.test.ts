// The online account in the real window, with a real key ring and a service that plays the maker's.

import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startAccountService } from '#main/online/account/testing'
import { windowGone } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { startKeyring, type TestKeyring } from './support/keyring.ts'
import { onScreen, untilTypable } from './support/screen.ts'
import { SETTLED, savedState, workspace } from './support/terminal.ts'

const journey = createJourney({ shared: true })
const eventually = (check: () => unknown) => vi.waitFor(check, 30_000)

let keyring: TestKeyring
let service: Awaited<ReturnType<typeof startAccountService>>
let page: Page

const dialog = () => page.getByRole('dialog', { name: 'Аккаунт' })
/** The control that has the focus, once it is this one. */
const focused = (type: string) => dialog().locator(`[type=${type}]:focus`).waitFor()
const windowNamed = (name: string) =>
  onScreen(journey.display, 'xdotool', 'search', '--onlyvisible', '--name', name).catch(() => '')

async function openDialog() {
  await page.getByRole('button', { name: /Аккаунт|Анна/ }).click()
  await page.getByRole('menuitem', { name: 'Онлайн-аккаунт' }).click()
}

beforeAll(async () => {
  ;[keyring, service] = await Promise.all([startKeyring(), startAccountService()])
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState(workspace('w', journey.place.home, [])))
  const env = { ...keyring.env, YELTO_API_BASE: `${service.url}/api`, YELTO_SITE_URL: service.url }
  page = (await journey.start({ env })).page
}, 90_000)
afterAll(() => Promise.all([keyring.close(), service.close()]))

test('a refused sign-in keeps what was typed, and the next one succeeds', async () => {
  const { login } = service.answers
  delete service.answers.login
  await openDialog()
  await focused('email')
  await page.keyboard.type('User@Example.com')
  await dialog().getByLabel('Пароль', { exact: true }).fill('good password')
  await page.keyboard.press('Enter')
  await dialog().getByRole('alert').getByText('Нет').waitFor()
  expect(await dialog().getByLabel('Email').inputValue()).toBe('User@Example.com')
  await focused('password')

  service.answers.login = login!
  await dialog().getByRole('button', { name: 'Войти' }).click()
  await dialog().getByText('user@example.com').waitFor()
  await page.keyboard.press('Escape')
  await dialog().waitFor({ state: 'detached' })
  expect(journey.application.log()).not.toMatch(/good password|secret-token/)
})

test('the cabinet is signed in by a ticket, and nothing of it stays for another account or after a sign-out', async () => {
  await page.evaluate(() => yelto.accountPortal())
  expect(service.pages[0]).toEqual({ path: '/desktop-session.php', form: `ticket=${'a1'.repeat(32)}`, cookie: '' })
  await eventually(async () => expect(await windowNamed('Кабинет')).not.toBe(''))
  const partitions = join(journey.place.data, 'app/partitions')
  const portals = () => (existsSync(partitions) ? readdirSync(partitions).filter((name) => /^portal/.test(name)) : [])
  expect(portals()).toHaveLength(1)

  // The site's page tells by its title that the link has the focus, and the window's own page hands the key on to it.
  await eventually(async () => expect(await windowNamed('Кабинет: чек')).not.toBe(''))
  await untilTypable(await journey.application.pageWith('/web.html'), 'iframe')
  await onScreen(journey.display, 'xdotool', 'key', 'Return')
  const question = await journey.application.pageWith('/dialog')
  await question.getByRole('button', { name: 'Сохранить' }).click().catch(windowGone)
  await eventually(() => expect(readFileSync(join(journey.place.home, 'receipt.txt'), 'utf8')).toBe('100'))

  // In any profile, since all have the same sign-in.
  service.answers.login = { success: true, token: 'other-token', email: 'other@example.com', display_name: 'Анна' }
  await page.evaluate(() => yelto.accountLogin('other@example.com', 'good password'))
  await eventually(() => expect(portals()).toEqual([]))
  await page.evaluate(() => yelto.accountPortal())
  await eventually(async () => expect(await windowNamed('Кабинет')).not.toBe(''))

  await page.getByRole('button', { name: /Анна/ }).click()
  await page.getByRole('menuitem', { name: 'Настройки' }).click()
  await page.getByRole('button', { name: 'Аккаунт', exact: true }).click()
  await page.getByRole('button', { name: 'Выйти' }).click()
  await page.getByRole('button', { name: 'Точно выйти? Нажмите ещё раз' }).click()
  await page.getByText('Вы не вошли').waitFor()
  await page.locator('.account-card').getByText('Аккаунт').waitFor()
  await eventually(async () => expect(await windowNamed('Кабинет')).toBe(''))
  await eventually(() => expect(portals()).toEqual([]))
  await expect(page.evaluate(() => yelto.accountPortal())).rejects.toThrow('Войдите в аккаунт')
})
