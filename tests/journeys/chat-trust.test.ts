// Chats and tasks in a stranger's project ask once whether the user trusts it, and take his answer.
import { existsSync, readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { initRepo } from '#main/git/testing'
import { hostileProject } from '../agents/hostile-project.ts'
import { answerBox } from './support/dialogs.ts'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, workspace } from './support/terminal.ts'

const journey = createJourney()

const NOTE = 'Агент работает без настроек проекта'

async function start() {
  const { page } = await journey.start({ env: journey.agents.env })
  return page
}

async function say(page: Page, text: string) {
  const input = page.getByLabel('Сообщение', { exact: true })
  await input.fill(text)
  await input.press('Enter')
}
const answered = (page: Page, text: string) =>
  page.getByRole('region', { name: 'Беседа' }).getByText(text, { exact: true }).waitFor()

test('a chat works without a stranger’s settings until the user trusts the project', async () => {
  const { project, home } = journey.agents
  initRepo(project, { 'a.txt': '' })
  const { marks } = hostileProject(project, `${home}/marks`)
  journey.place.write('app/settings.json', { ...SETTLED, uiMode: 'chat' })
  journey.place.write('app/state.json', savedState(workspace('shop', project, [])))

  let page = await start()
  await page.getByRole('main').getByRole('button', { name: 'Новый тред в «shop»' }).click()
  await say(page, 'ответь раз')
  const question = await answerBox(journey.application, 'Работать без них')
  for (const part of ['Доверяете папке «project»?', '.claude', '.mcp.json', project]) expect(question).toContain(part)
  await answered(page, 'раз')
  await page.getByText(NOTE).waitFor()
  await say(page, 'ответь два')
  await answered(page, 'два')
  expect(await page.getByText(NOTE).count()).toBe(0)

  const { id } = await page.evaluate((cwd) => yelto.threadCreate!({ engine: 'codex', cwd, title: 'Codex' }), project)
  await page.evaluate((chatId) => yelto.chatSend?.({ chatId, text: 'ответь три' }), id)
  await expect
    .poll(() => page.evaluate((chatId) => yelto.chatLoad!(chatId).then((chat) => chat.meta.lastText), id))
    .toBe('три')
  expect(marks()).toEqual([])
  const ofCodex = `${home}/.codex/config.toml`
  expect(existsSync(ofCodex) && readFileSync(ofCodex, 'utf8')).not.toContain('trust_level')
  await journey.application.quit()

  page = await start()
  await page.locator('.sidebar').getByText('ответь раз').click()
  await say(page, 'ответь четыре')
  await answerBox(journey.application, 'Доверяю')
  await answered(page, 'четыре')
  expect(marks()).toEqual(['claude SessionStart', 'claude server'])
})
