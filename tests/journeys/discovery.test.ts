import { readFileSync, statSync } from 'node:fs'
import { createServer } from 'node:http'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { platform } from '#shared/platform'
import { archiveOf } from '../../src/main/library/items/skill-copies/test-archive.ts'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'
import { startKeyring, type TestKeyring } from './support/keyring.ts'
import { startServerLists } from './support/server-lists.ts'

const KEY = 'tok-123456'
const EVERYTHING = createRequire(import.meta.url).resolve('@modelcontextprotocol/server-everything/dist/index.js')
const SCRIPTS = {
  'yelto-demo': `await import('${pathToFileURL(EVERYTHING)}')`,
  // A server that never answers, and would outlive the program that started it.
  'yelto-silent': `process.on('SIGTERM', () => {})\nsetInterval(() => {}, 1000)`,
}

const SHA = 'ab'.repeat(20)
const SKILL = '---\nname: demo\ndescription: Проба\n---\nПривет\n'
const CATALOG = {
  version: '1',
  generatedAt: '2026-01-02T03:04:05Z',
  schema: 'yelto-library-catalog/1',
  categories: [],
  items: [
    {
      id: 'skill:demo',
      kind: 'skill',
      slug: 'demo',
      title: { ru: 'Проба' },
      category: 'development',
      summary: { ru: '' },
      install: {
        via: 'skill-copy',
        source: { type: 'git-subdir', url: 'https://github.com/acme/skills.git', path: 'demo', sha: SHA },
      },
    },
  ],
}

const user = createAgentUser({ shared: true })
let page: Page
let keyring: TestKeyring
let lists: Awaited<ReturnType<typeof startServerLists>>
let env: Record<string, string>
const host = createServer(({ url }, response) =>
  response.end(
    url === '/catalog' ? JSON.stringify(CATALOG) : archiveOf([{ path: `skills-${SHA}/demo/SKILL.md`, text: SKILL }]),
  ),
)

beforeAll(async () => {
  keyring = await startKeyring()
  lists = await startServerLists(SCRIPTS)
  const address = `http://127.0.0.1:${await listenOn(host)}`
  env = { ...keyring.env, ...lists.env, YELTO_CATALOG_URL: `${address}/catalog`, YELTO_SOURCE_ARCHIVES: address }
  page = await user.start(env)
})
afterAll(async () => {
  await closeServer(host)
  lists.close()
  await keyring.close()
})

/** Presses Tab until the control has the focus, as somebody without a mouse does. */
async function goTo(name: string | RegExp) {
  const control = page.getByLabel(name).or(page.getByRole('button', { name })).first()
  await until(`the focus on ${name}`, async () => {
    const isThere = (await control.count()) > 0 && (await control.evaluate((element) => element.matches(':focus')))
    if (!isThere) await page.keyboard.press('Tab')
    return isThere
  })
}

async function press(name: string | RegExp, key = 'Space') {
  await goTo(name)
  await page.keyboard.press(key)
}

async function type(name: string | RegExp, text: string) {
  await goTo(name)
  await page.keyboard.type(text)
}

/** From the library's page to a running probe, all by keyboard. */
async function probe(name: string) {
  await press('Библиотека')
  await press('Подобрать возможность')
  await type('Какая возможность нужна?', 'сервер для пробы')
  await press(/^Дополнительно искать в официальном MCP Registry/)
  await type(/^Имя\/тема для внешнего поиска/, 'yelto')
  await press('Найти кандидатов')
  await press(new RegExp(`^io.example/${name}`))
  await press('Подготовить точный план')
  await type('API_KEY · секрет', KEY)
  await press(/^Я проверил источники/)
  await press('Запустить согласованную проверку')
}

/** Another run on this machine may try the same servers. */
function isOurs(pid: number): boolean {
  try {
    return readFileSync(`/proc/${pid}/environ`, 'utf8').includes(user.agents.home)
  } catch {
    return false
  }
}

const running = async (name: string) =>
  ((await platform.processTable()) ?? []).filter(
    ({ pid, cmd }) => (cmd.includes(name) || cmd.includes('mcp-probe')) && isOurs(pid),
  )

test('a server is found, tried and activated by keyboard, and its key stands in no file', async () => {
  await probe('yelto-demo')
  await page.getByRole('heading', { name: 'Проверен, ещё не установлен' }).waitFor()
  await page.getByText('get-sum').waitFor()
  await until('the end of the server', async () => (await running('yelto-demo')).length === 0)

  await press(/^Я просмотрел результат/)
  await press('Активировать проверенный пакет')
  await page.getByRole('heading', { name: 'Активирован' }).waitFor()
  const file = join(user.agents.project, '.mcp.json')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  const text = readFileSync(file, 'utf8')
  const [[name, server]] = Object.entries(JSON.parse(text).mcpServers) as [[string, { env: { API_KEY: string } }]]
  expect(name).toMatch(/^registry-[\da-f]{16}$/)
  const [, variable = ''] = server.env.API_KEY.match(/^\$\{(YELTO_MCP_[\dA-F]{16})\}$/) ?? []
  expect(text + user.traces()).not.toContain(KEY)

  await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1' })
  const agent = await until('an agent', () => user.sessions('claude').find(({ env }) => env.YELTO_PANE_ID))
  expect(agent.env[variable]).toBe(KEY)
  await user.call('POST', '/panes/close', { paneId: agent.env.YELTO_PANE_ID })
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
})

test('a skill is read before it is placed for both programs', async () => {
  await press('Библиотека')
  await press('Подобрать возможность')
  await type('Какая возможность нужна?', 'проба')
  await page.keyboard.press('Enter')
  await press('Проба — Совпадения: проба')
  await press('Подготовить точный план')
  await press(/^Я проверил источники/)
  await press('Запустить согласованную проверку')
  await page.getByText('Привет').waitFor()
  const { runs } = await page.evaluate(() => yelto.discoveryList())
  expect(runs.map(({ payloadHash }) => payloadHash)).toContain(
    'fb8615ca1cbac1ea9d47bcd3a6e6717a2d32e60be354e89cf6918cf4dbdefb13',
  )

  await press(/^Я просмотрел результат/)
  await press('Активировать проверенный пакет')
  await page.getByRole('heading', { name: 'Активирован' }).waitFor()
  for (const folder of ['.claude', '.agents']) {
    expect(readFileSync(join(user.agents.project, folder, 'skills/demo/SKILL.md'), 'utf8')).toBe(SKILL)
  }
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
})

test('a probe that is cut off leaves nothing running, and is not repeated', async () => {
  await probe('yelto-silent')
  await until('the server', async () => (await running('yelto-silent')).some(({ cmd }) => cmd.includes('.bin/')))
  await user.crashMain()
  await until('the end of the server', async () => (await running('yelto-silent')).length === 0)

  page = await user.start(env)
  await press('Библиотека')
  await press('Подобрать возможность')
  await page
    .getByRole('option', { name: 'Прерван — нужен новый запуск · сервер для пробы' })
    .waitFor({ state: 'attached' })
  expect(await running('yelto-silent')).toEqual([])
})
