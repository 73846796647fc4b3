import { existsSync, readFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createAgentUser, followStatuses } from './support/agents.ts'
import { reloadAtWork, until } from './support/application.ts'
import { startKeyring, type TestKeyring } from './support/keyring.ts'
import { screenShows, typeLine } from './support/terminal.ts'

// The library's page with the whole main process behind it; stand-ins play the agent programs.

const KEY = 'tok-123456'
const URL = 'https://mcp.example.test/mcp'
const CATALOG = {
  version: '7',
  generatedAt: '2026-01-02T03:04:05Z',
  schema: 'yelto-library-catalog/1',
  categories: ['development'],
  items: [
    {
      id: 'mcp:test/demo',
      kind: 'mcp',
      slug: 'demo',
      title: { ru: 'Проба' },
      summary: { ru: 'Сервер для пробы' },
      category: 'development',
      runtime: 'remote',
      inputs: [{ key: 'authorization', env: 'Authorization', type: 'secret', required: true, labelRu: 'Ключ' }],
      install: { via: 'mcp-add-json', name: 'demo', mcpJson: { type: 'http', url: URL } },
    },
    {
      id: 'plugin:test/helper',
      kind: 'skill',
      slug: 'helper',
      title: { ru: 'Помощник' },
      summary: { ru: 'Плагин для пробы' },
      category: 'development',
      install: { via: 'plugin', pluginId: 'helper' },
    },
  ],
}

const MARKETPLACE = { name: 'yelto', plugins: [{ name: 'helper' }] }

const user = createAgentUser()
let keyring: TestKeyring
let service: Server
let env: Record<string, string>

beforeAll(async () => {
  keyring = await startKeyring()
  const serve = createServer(({ url }, answer) =>
    answer.end(JSON.stringify(url === '/catalog' ? CATALOG : MARKETPLACE)),
  )
  service = serve.listen(0, '127.0.0.1')
  await until('the catalog service', () => service.listening)
  const address = `http://127.0.0.1:${(service.address() as AddressInfo).port}`
  env = {
    ...keyring.env,
    YELTO_CATALOG_URL: `${address}/catalog`,
    YELTO_MARKETPLACE_URL: `${address}/marketplace.json`,
  }
})
afterAll(async () => {
  service.close()
  await keyring.close()
})

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const card = (page: Page, name: string) => page.locator('.lib-card', { hasText: name })
const toast = (page: Page, text: string | RegExp) => page.getByRole('status').filter({ hasText: text }).waitFor()

/** With an agent that has answered and rests. */
async function startWithAgent() {
  const page = await user.start(env)
  const statuses = await followStatuses(page)
  const { value } = await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1', title: 'Раз' })
  const { paneId } = value
  await screenShows(page, paneId, '❯')
  await typeLine(page, paneId, 'ответь 42')
  await until('the end of the turn', async () => /working.*idle$/.test((await statuses(paneId)).join()))
  await button(page, 'Библиотека').click()
  return { page, paneId }
}

test('a server is installed with its key, and a restarted agent has both', async () => {
  user.makeRepository()
  const { page, paneId } = await startWithAgent()
  // No window shows the pane from then on.
  await reloadAtWork(page)
  await button(page, 'Библиотека').click()
  // From the cache when the application has fetched it by itself meanwhile.
  await page.getByText(/^Каталог .* от 2026-01-02 · 2 позиции/).waitFor()
  await card(page, 'Проба').click()
  await button(page, 'Установить').click()
  await page.getByText('Что именно запустится').click()
  await page
    .getByText(
      `claude mcp add-json demo '{"type":"http","url":"${URL}","headers":{"Authorization":"Bearer \${Authorization}"}}' -s project`,
    )
    .waitFor()
  expect(await button(page, '🔑 Требуется ключ').isDisabled()).toBe(true)
  await page.getByLabel('Ключ', { exact: true }).fill(KEY)
  await button(page, 'Установить сюда').click()

  const restart = page.getByRole('dialog', { name: 'Перезапуск терминалов' })
  await restart.getByText('Раз', { exact: true }).waitFor()
  await button(page, 'Перезапустить сейчас').click()
  await restart.getByText('перезапущен', { exact: true }).waitFor()
  // The application also asks Claude Code what is installed.
  const runs = () => user.sessions('claude').filter(({ env }) => env.YELTO_PANE_ID === paneId)
  const run = await until('the new program', () => runs()[1])
  expect(run.env.Authorization).toBe(KEY)
  expect(JSON.parse(readFileSync(join(run.cwd, '.mcp.json'), 'utf8'))).toMatchObject({
    mcpServers: { demo: { url: URL } },
  })
  expect(user.traces()).not.toContain(KEY)
  await button(page, 'Закрыть').last().click()
  await page.keyboard.press('Escape')
  await card(page, 'Проба').getByLabel('Уже установлено').waitFor()
})

test('an agent at rest reads a new plugin at once, one with a draft is left alone', async () => {
  const { page, paneId } = await startWithAgent()
  const typed = () => user.sessions('claude')[0]!.input()
  await card(page, 'Помощник').click()
  await button(page, 'Установить').click()
  await button(page, 'Установить сюда').click()
  await toast(page, '«Помощник» установлено. Терминал «Раз» перечитал скиллы.')
  // A busy program reads it late, and may read both at once.
  const all = () =>
    typed()
      .map(({ data }) => data)
      .join('')
  await until('the command', () => all().endsWith('/reload-plugins\x1b[201~\r'))

  await page.evaluate((id) => yelto.ptyInput(id, 'набираю'), paneId)
  await screenShows(page, paneId, 'набираю')
  await button(page, 'Готово').click()
  await button(page, 'Удалить').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Удалить' }).click()
  await toast(page, '«Помощник» удалено. «Раз» сейчас занят — отправьте /reload-plugins туда, когда освободится.')
  expect(all()).toMatch(/набираю$/)
})

test('an own skill is written, kept to one workspace and deleted', async () => {
  const page = await user.start(env)
  const file = user.path('.claude/skills/review/SKILL.md')
  await button(page, 'Библиотека').click()
  await page.getByRole('radio', { name: 'Мои скиллы' }).click()
  await button(page, 'Создать скилл').click()
  const wizard = page.getByRole('dialog')
  await wizard.getByLabel('Имя скилла').fill('Review')
  await wizard.getByLabel('Когда применять').fill('Просят проверить код')
  await wizard.getByLabel('Инструкции').fill('Смотри на тесты.')
  await wizard.getByLabel('Также для Codex').check()
  await button(page, 'Создать скилл').last().click()
  await toast(page, 'Скилл «review» создан.')
  expect(readFileSync(file, 'utf8')).toContain('Смотри на тесты.')

  const skill = page.getByRole('article', { name: 'review' })
  await skill.getByRole('switch', { name: 'Codex: review', checked: true }).click()
  await toast(page, 'Codex: скилл «review» выключен. Для текущей сессии Codex нужен перезапуск.')
  await button(page, 'Везде').click()
  await page.getByLabel('Только в выбранных').check()
  await page.getByRole('checkbox', { name: 'w1' }).check()
  await button(page, 'Сохранить').click()
  await toast(page, 'Скилл «review» теперь только там, где отмечено: 1 воркспейс.')

  await skill.getByRole('button', { name: 'Удалить' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Удалить' }).click()
  await toast(page, 'Скилл «review» удалён.')
  await page.getByText('Своих скиллов пока нет').waitFor()
  expect([file, user.path('.agents/skills/review')].filter(existsSync)).toEqual([])
})

test('a pasted configuration is added to both programs, its key unseen', async () => {
  const page = await user.start(env)
  await button(page, 'Библиотека').click()
  await button(page, 'Вставить ссылку или конфиг').click()
  const pasted = { mcpServers: { notes: { command: 'notes-server', args: ['--all'], env: { API_KEY: KEY } } } }
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('textbox').fill(JSON.stringify(pasted))
  await dialog.getByText('notes-server --all').waitFor()
  expect(await dialog.innerText()).not.toContain(KEY)
  await button(page, 'Добавить').click()
  await dialog.getByText('Добавлен в Claude Code').waitFor()
  await dialog.getByText('Добавлен в Codex').waitFor()
  expect(readFileSync(user.path('.codex/config.toml'), 'utf8')).toContain('[mcp_servers.notes]')
})
