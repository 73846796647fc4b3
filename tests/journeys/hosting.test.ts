// From a folder to a web address: the hosting screen and an agent, with a server of the user's own and a rented one.

import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { startAccountService } from '#main/online/account/testing'
import { startCloud } from '../hosting/cloud.ts'
import { startServer, whyNoServer } from '../server/server.ts'
import { createAgentUser } from './support/agents.ts'
import { until, windowGone } from './support/application.ts'
import { answerBox } from './support/dialogs.ts'
import { startKeyring } from './support/keyring.ts'
import { SETTLED } from './support/terminal.ts'
import { createToolAgents } from './support/tool-agents.ts'

const reason = whyNoServer()
if (reason) console.warn(`Хостинг не проверен: ${reason}`)
const onServer = test.skipIf(reason !== undefined)

const user = createAgentUser()
const startAgent = createToolAgents(user)
const ENVIRONMENT = { YELTO_HOSTING_TLS: 'off' }

let server: Awaited<ReturnType<typeof startServer>>
beforeAll(async () => {
  if (!reason) server = await startServer()
})
afterAll(() => server?.stop())
beforeEach(() => user.write('.config/YeltoCode/settings.json', { ...SETTLED, browserMcp: false }))

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const write = (name: string, text: string) => writeFileSync(join(user.agents.project, name), text)
/** The server's answer at an address of one of its apps. */
const answerAt = async (address: string) => (await server.get(new URL(address).hostname)).text

async function openHosting(page: Page) {
  await button(page, 'Хостинг').click()
  await page.getByRole('heading', { name: 'Опубликовать проект в интернет' }).waitFor()
}

/** Presses the button, and answers the address at which the app can be seen then. */
async function publish(page: Page, press = button(page, 'Опубликовать')): Promise<string> {
  // Looked for before the click: the work may be done soon.
  await Promise.all([button(page, 'Публикую…').waitFor(), press.click()])
  await button(page, 'Опубликовать').waitFor()
  return page.getByText('Опубликовано:').getByRole('button').first().innerText()
}

onServer('a folder becomes a web address, and a crash leaves the version before', async () => {
  const page = await user.start(ENVIRONMENT)
  await openHosting(page)
  await button(page, 'Подключить свой').click()
  await page.getByLabel('IP или домен сервера').fill(server.host)
  await page.keyboard.press('Enter')
  await page.getByText('Сервер добавлен, но не пустил ключ приложения.').waitFor()
  await page.getByText('Ключ приложения', { exact: true }).click()
  await server.run(['sh', '-c', await page.getByText('mkdir -p ~/.ssh').innerText()])
  await button(page, 'Обновить').click()
  await page.getByText('не подготовлен').waitFor()

  write('index.html', 'v1')
  const address = await publish(page)
  expect(await answerAt(address)).toBe('v1')
  write('index.html', 'v2')
  expect(await publish(page)).toBe(address)
  expect(await answerAt(address)).toBe('v2')

  rmSync(join(user.agents.project, 'index.html'))
  write('package.json', '{"main": "server.js"}')
  write('yelto.json', '{"start": "crash"}')
  await button(page, 'Опубликовать').click()
  await page.getByRole('alert').getByText('Приложение упало при запуске').waitFor()
  expect(await answerAt(address)).toBe('v2')
  await button(page, 'Откатить').click()
  await page.getByText('Вернул прошлую версию').waitFor()
  expect(await answerAt(address)).toBe('v1')

  const record = `/srv/yelto/apps/${new URL(address).hostname.split('.')[0]}/app.json`
  await server.run(['sed', '-i', 's|"source": .*|"source": "/other/project",|', record])
  write('yelto.json', '{}')
  write('index.html', 'v3')
  rmSync(join(user.agents.project, 'package.json'))
  await button(page, 'Опубликовать').click()
  await page.getByRole('alert').getByText('оно из папки /other/project').waitFor()
  expect(await answerAt(address)).toBe('v1')
  const replace = page.getByRole('button', { name: /^Заменить приложение/ })
  expect(await answerAt(await publish(page, replace))).toBe('v3')
})

onServer('a server is rented, paid for in the browser, and takes a project', async () => {
  const [keyring, account, cloud] = await Promise.all([startKeyring(), startAccountService(), startCloud(server.host)])
  const environment = { ...ENVIRONMENT, ...keyring.env, ...cloud.environment, YELTO_API_BASE: `${account.url}/api` }
  try {
    cloud.setMoney(10_000)
    const page = await user.start(environment)
    await page.evaluate(() => yelto.accountLogin('user@example.com', 'good password'))
    await openHosting(page)
    await button(page, 'Заказать сервер').click()
    await page.getByRole('button', { name: /^Заказать за 500/ }).click()
    await page.getByText(/^К оплате 400/).waitFor()
    const { body } = cloud.calls.find(({ path }) => path === '/v1/quotes')!
    await server.allow((body.sshKeys as string[])[0]!)
    cloud.payAll()
    await page.getByText('Оплата прошла').waitFor()
    const card = page.getByRole('region', { name: 'Сервер yelto-apps' })
    await card.getByText('готов', { exact: true }).waitFor()
    write('index.html', 'rented')
    // To the server this is another user, with a project of the same name.
    await page.getByLabel('Имя приложения').fill('rented')
    expect(await answerAt(await publish(page))).toBe('rented')
    await user.quit()
  } finally {
    await Promise.all([keyring.close(), account.close(), cloud.close()])
  }
})

onServer('an agent publishes what the human has allowed', async () => {
  const page = await user.start(ENVIRONMENT)
  const publicKey = await until('the key', () => page.evaluate(async () => (await yelto.hostingSnapshot())?.publicKey))
  await server.allow(publicKey)
  await page.evaluate((host) => yelto.hostingAddServer({ host }), server.host)
  const use = await startAgent()
  const say = async (tool: string, input?: object) => (await use(`hosting_${tool}`, input))[0]!.text
  write('index.html', 'by an agent')

  const refused = say('deploy', { name: 'by-agent' })
  const box = await user.pageWith('/dialog')
  await box.getByRole('button', { name: 'Опубликовать' }).and(box.locator(':enabled')).waitFor()
  await box.keyboard.press('Enter') // meant for something else
  await box.keyboard.press('Escape').catch(windowGone)
  expect(await refused).toContain('Пользователь не подтвердил это в окне приложения.')
  expect(await say('status')).not.toContain('by-agent')

  const started = say('deploy', { name: 'by-agent', wait: 0 })
  expect(await answerBox(user, 'Опубликовать')).toContain(`хочет выложить папку ${user.agents.project} на сервер`)
  expect(await started).toMatch(/^«публикация by-agent» ещё идёт \(\d+ с\)\. Дождись: hosting_job id=t-[\da-f]{8}\./)
  const [, address] = /^Опубликовано: (http:\S+)/.exec(await say('job')) ?? []
  expect(await answerAt(address!)).toBe('by an agent')
})
