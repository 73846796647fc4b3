import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import type { ListedWorkspace } from '#bridge'
import { folderAt } from '#main/base/git/testing'
import { until } from '../../journeys/support/application.ts'
import { screenShows } from '../../journeys/support/terminal.ts'
import { allowTool, createRealUser, givePrompt } from './application.ts'

const { user, prepare } = createRealUser()

const EVERYTHING = resolve('node_modules/@modelcontextprotocol/server-everything/dist/index.js')

const item = (id: string, kind: string, install: object) => ({ id, kind, slug: id, title: { ru: id }, install })
const CATALOG = {
  version: '1',
  schema: 'yelto-library-catalog/1',
  items: [
    item('everything', 'mcp', {
      via: 'mcp-add-json',
      mcpJson: { command: process.execPath, args: [EVERYTHING, 'stdio'] },
    }),
    item('greeter', 'skill', { via: 'plugin', pluginId: 'greeter@yelto' }),
  ],
}

async function startCatalog(): Promise<string> {
  const service = createServer((_request, answer) => answer.end(JSON.stringify(CATALOG))).listen(0, '127.0.0.1')
  await until('the catalog service', () => service.listening)
  onTestFinished(() => void service.close())
  return `http://127.0.0.1:${(service.address() as AddressInfo).port}/catalog`
}

/** A marketplace on this machine, with one plugin that brings one skill. */
function writeMarketplace(): string {
  folderAt(user.path('marketplace')).write({
    '.claude-plugin/marketplace.json': JSON.stringify({
      name: 'yelto',
      owner: { name: 'Yelto' },
      plugins: [{ name: 'greeter', source: './greeter', description: 'Приветствия' }],
    }),
    'greeter/.claude-plugin/plugin.json': JSON.stringify({ name: 'greeter', version: '1.0.0' }),
    'greeter/skills/hello/SKILL.md': '---\nname: hello\ndescription: Здоровается\n---\nСкажи привет\n',
  })
  return user.path('marketplace/.claude-plugin/marketplace.json')
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** Opens the item in the library and installs or removes it there; the panel stays open. */
async function change(page: Page, id: string, done: 'Установлено ✓' | 'Удалено') {
  await button(page, 'Библиотека').click()
  await page.locator('.lib-card', { hasText: id }).click()
  if (done === 'Удалено') {
    await button(page, 'Удалить').click()
    await page.getByRole('alertdialog').getByRole('button', { name: 'Удалить' }).click()
  } else {
    await button(page, 'Установить').click()
    await button(page, 'Установить сюда').click()
  }
  await page.getByText(done, { exact: true }).waitFor({ timeout: 60_000 })
}

const said = (page: Page, text: string) => page.getByRole('status').filter({ hasText: text }).waitFor()

/** A pane in a new worktree, as the user makes one. */
async function openWorktree(page: Page): Promise<string> {
  await page.keyboard.press('Control+Alt+G')
  const dialog = page.getByRole('dialog', { name: 'Worktree' })
  await dialog.getByRole('spinbutton').fill('1')
  await dialog.getByRole('button', { name: 'Создать 1' }).click()
  return until('the pane of the worktree', async () => {
    const { value } = await user.call('GET', '/workspaces')
    const panes = (value.workspaces as ListedWorkspace[]).flatMap((workspace) => workspace.panes)
    return panes.find(({ title }) => title === 'wt-1')?.id
  })
}

test('Claude Code gets a real server and a plugin, uses both in its own copy and in a worktree, and loses them again', async () => {
  const { model, main, start } = await prepare()
  main.commit({ '.mcp.json': '{"mcpServers":{}}' })
  const page = await start({ YELTO_CATALOG_URL: await startCatalog(), YELTO_MARKETPLACE_URL: writeMarketplace() })
  const close = () => page.keyboard.press('Escape')
  await change(page, 'everything', 'Установлено ✓')
  await page.getByText('Открытых терминалов с Claude сейчас нет').waitFor()
  await close()
  await close()
  await change(page, 'greeter', 'Установлено ✓')
  await said(page, 'Открытых терминалов с Claude нет — новый скилл увидят все, кого запустите.')
  await close()
  expect(await page.getByLabel('Уже установлено').count()).toBe(2)

  const { paneId } = (await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1', title: 'Раз' })).value
  const panes = { [paneId]: 'p-', [await openWorktree(page)]: 'yelto-wt-1' }
  for (const [pane, folder] of Object.entries(panes)) {
    await screenShows(page, pane, '❯', 60_000)
    await givePrompt(user, pane, `вызови everything.echo {"message": "слышно в ${folder}"}; ответь 42`)
    await allowTool(page, pane)
    const heard = await until('the answer of the server', () =>
      model.bodies.find((body) => body.includes(`Echo: слышно в ${folder}`)),
    )
    expect(heard).toContain(`Primary working directory: ${main.root}-worktrees/${folder}`)
    expect(heard).toContain('greeter:hello')
    await until('the end of the turn', async () => (await page.evaluate((id) => yelto.lastResponse(id), pane)) === '42')
  }

  await change(page, 'greeter', 'Удалено')
  await said(page, 'Терминалов обновлено: 2.')
  for (const pane of Object.keys(panes)) await screenShows(page, pane, 'Reloaded:')
  await close()
  await change(page, 'everything', 'Удалено')
  await page.getByText('Это касается терминалов:').waitFor()
  expect(await page.getByLabel('Уже установлено').count()).toBe(0)
  const { ids } = (await page.evaluate((folder) => yelto.libraryInstalled(folder, true), main.root))!
  expect(ids).toEqual([])
})
