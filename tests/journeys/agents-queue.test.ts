// The agents' queue with a service of its own: there for those who have its companion, and for nobody else.

import { mkdirSync, writeFileSync } from 'node:fs'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'
import { installExtension, manage } from './support/extensions.ts'
import { reserveQueueAddress, startQueueService } from './support/queue-service.ts'
import { savedState, shellPane, workspace } from './support/terminal.ts'

const COMPANION = {
  manifestVersion: 1,
  id: 'orvy.tellum-panes',
  name: 'Пульт',
  version: '1.0.0',
  publisher: 'Пример',
  description: 'Знакомит YeltoCode с пультом.',
  engines: { yelto: '^2.0.0' },
  main: 'main.js',
  pages: [],
  commands: [],
  permissions: [],
}

const user = createAgentUser()
let service: Awaited<ReturnType<typeof startQueueService>> | undefined
let release: (() => void) | undefined
beforeAll(async () => {
  release = await reserveQueueAddress()
})
afterAll(() => release?.())
afterEach(() => service?.stop())

test('the queue is there with its companion, takes an answer, and outlives its service', async () => {
  const folder = user.path('pult/ext')
  mkdirSync(folder, { recursive: true })
  mkdirSync(user.path('pult/state'))
  user.write('pult/ext/yelto-plugin.json', COMPANION)
  writeFileSync(user.path('pult/ext/main.js'), 'export function activate() {}\n')
  writeFileSync(user.path('pult/state/yelto-token.txt'), ' tok \n')
  const settings = '.config/YeltoCode/settings.json'
  user.write(settings, { ...user.read(settings), startOnDashboard: true })
  const panes = ['s1', 's2'].map(shellPane)
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', user.agents.project, panes)))

  service = await startQueueService()
  const { calls } = service
  const page = await user.start()
  const application = { page, pageWith: user.pageWith }
  const panel = page.getByRole('region', { name: 'Дела агентов' })
  await page.getByRole('article', { name: 'w1' }).waitFor()
  expect(calls).toEqual([])

  await installExtension(application, { id: COMPANION.id, folder, grants: [] }, user.agents.project)
  await panel.getByRole('heading', { name: '2 дела · ~7 мин' }).waitFor()
  await until('the film', () => panel.locator('video').evaluate((film: HTMLVideoElement) => film.duration > 0))
  await until('the picture', () => panel.locator('img').evaluate((img: HTMLImageElement) => img.naturalWidth === 600))
  await page.frameLocator('iframe[title="Веб-страница"]').locator('canvas, img, video').first().waitFor()

  const answer = panel.getByRole('textbox', { name: 'Ответ агенту' })
  await answer.fill('да')
  await answer.press('Enter')
  await page.getByText('Ушло в панель «Корзина»').waitFor()
  const reply = calls.find(({ url }) => url.startsWith('/api/panes/reply'))
  expect(reply).toEqual({ url: '/api/panes/reply?paneId=s1&text=%D0%B4%D0%B0', token: 'tok' })
  await panel.getByRole('heading', { name: '1 дело · ~7 мин' }).waitFor()

  await service.stop()
  await panel.getByText('Пульт не отвечает').waitFor({ timeout: 60_000 })
  await panel.getByRole('heading', { name: 'Что делать с s2?' }).waitFor()

  expect(await manage(page, 'disable', { id: COMPANION.id })).toBe('')
  await panel.waitFor({ state: 'detached' })
  service = await startQueueService()
  await page.getByRole('article', { name: 'w1' }).click()
  await page.keyboard.press('Control+Alt+H')
  await page.getByRole('article', { name: 'w1' }).waitFor()
  expect(service.calls).toEqual([])
})
