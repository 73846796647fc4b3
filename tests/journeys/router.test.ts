// The model router in the real window, with services that play the maker's and a real key ring.

import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startAccountService } from '#main/online/account/testing'
import { type RouterService, startRouterService } from '#main/online/router/testing'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'
import { startKeyring, type TestKeyring } from './support/keyring.ts'

const user = createAgentUser()
let keyring: TestKeyring
let account: Awaited<ReturnType<typeof startAccountService>>
let service: RouterService

beforeAll(async () => {
  ;[keyring, account, service] = await Promise.all([startKeyring(), startAccountService(), startRouterService()])
})
afterAll(async () => {
  service.close()
  await Promise.all([keyring.close(), account.close()])
})

async function openSettings(page: Page) {
  await page.getByRole('button', { name: 'Настройки' }).first().click()
  await page.getByRole('button', { name: 'Yelto Router' }).click()
}

test('Claude Code starts on the router with money only, and no key is left anywhere', async () => {
  const env = { ...keyring.env, YELTO_API_BASE: `${account.url}/api`, YELTO_ROUTER_API: service.api }
  const page = await user.start(env)
  await openSettings(page)
  await page.getByText('Войдите в аккаунт YeltoCode — Yelto Router').waitFor()
  await page.evaluate(() => yelto.accountLogin('user@example.com', 'good password'))
  await page.getByText('1,00 ₽', { exact: true }).waitFor()
  await page.getByLabel(/^Claude Code без подписки/).check()
  await page.getByText(/Локальный мост для Claude Code работает/).waitFor()

  service.balance = 0
  await page.getByRole('button', { name: 'Обновить' }).click()
  await page.getByText('0,00 ₽', { exact: true }).waitFor()
  await page.keyboard.press('Escape')

  const told = await user.launchPane(page, 'first', { agent: 'claude' })
  const refusal =
    /Yelto Router: Баланс Yelto Router закончился — пополните в Настройки → Yelto Router.*Панель не запущена:/s
  await until('the refusal', async () => refusal.test(await told()))
  expect(user.sessions('claude')).toEqual([])

  service.balance = 100
  await user.launchPane(page, 'second', { agent: 'claude' })
  const { env: given } = await until('the program', () => user.sessions('claude')[0])
  expect(given.ANTHROPIC_BASE_URL).toMatch(/^http:\/\/127\.0\.0\.1:53[1-8]\d\d$/)
  expect(JSON.stringify(given) + user.traces()).not.toMatch(/yr_device|secret-token/)
  expect(user.traces()).not.toContain(given.ANTHROPIC_AUTH_TOKEN)
})
