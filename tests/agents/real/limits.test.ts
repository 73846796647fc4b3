import { existsSync, mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createAgentUser } from '../../journeys/support/agents.ts'
import { until } from '../../journeys/support/application.ts'
import { screenShows } from '../../journeys/support/terminal.ts'
import { startModelService } from './model-service.ts'
import { PROGRAMS } from './programs.ts'
import { subscriptionFiles } from './subscriptions.ts'

/** On a busy machine a program takes this long to start with a conversation. */
const START_MS = 90_000
const NO_NETWORK = 'http://127.0.0.1:9'
const WAITS = '.yeltocode/limit-wait.json'

const user = createAgentUser()
let model: Awaited<ReturnType<typeof startModelService>>

const searchPath = () => `${user.path('bin')}:${user.agents.env.PATH}`

beforeEach(async () => {
  model = await startModelService()
  // Without the real OpenCode, which would still write into its folders when the test is over.
  mkdirSync(user.path('bin'))
  for (const program of ['claude', 'codex']) symlinkSync(join(PROGRAMS, program), user.path(`bin/${program}`))
  writeFileSync(user.path('.bash_profile'), `export PATH='${searchPath()}'\nPS1='$ '\n`)
  const files = subscriptionFiles(new URL(model.url).origin, realpathSync(user.agents.project))
  for (const [file, content] of Object.entries(files)) {
    mkdirSync(dirname(user.path(file)), { recursive: true })
    writeFileSync(user.path(file), content)
  }
})
afterEach(() => model.close())

function start(): Promise<Page> {
  const service = new URL(model.url).origin
  return user.start({
    PATH: searchPath(),
    HTTP_PROXY: NO_NETWORK,
    HTTPS_PROXY: NO_NETWORK,
    NO_PROXY: '127.0.0.1,localhost',
    YELTO_CLAUDE_SERVICE: model.url,
    YELTO_CLAUDE_USAGE_URL: `${service}/api/oauth/usage`,
    ANTHROPIC_BASE_URL: service,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    CLAUDE_CODE_MAX_RETRIES: '0',
  })
}

/** Has the program work until its vendor refuses; answers the pane. */
async function reachLimit(agent: string): Promise<string> {
  const { paneId } = (await user.call('POST', '/panes', { agent, workspaceId: 'w1' })).value
  await user.call('POST', '/panes/submit', { paneId, text: 'лимит сразу', waitReady: true })
  return paneId
}
const asked = (prompt: string) =>
  until(prompt, () => model.requests.find(({ prompts }) => prompts.at(-1)?.startsWith(prompt)), START_MS)

test.each([
  ['claude', 'Лимит Claude (сессия, до ', 'codex', 'Codex · основной'],
  ['codex', 'Лимит Codex (сессия, до ', 'claude', 'Claude · основной'],
])('%s refuses at its limit, and the conversation goes on in the other program', async (agent, title, other, place) => {
  const page = await start()
  const paneId = await reachLimit(agent)
  const banner = page.locator('.limit-banner')
  await until('the banner', async () => (await banner.textContent())?.startsWith(title))
  await banner.getByRole('button', { name: `Продолжить: ${place}` }).click()
  const { prompts } = await asked('Продолжи выполнение последнего запроса')
  expect(prompts.join('\n')).toContain('лимит сразу')
  await screenShows(page, paneId, /Готово/)
  await until('the other program', () => user.savedPane().agent === other)
  expect(await banner.count()).toBe(0)
})

test.each(['claude', 'codex'])('%s goes on after the reset, also when the application was closed', async (agent) => {
  const page = await start()
  await reachLimit(agent)
  await page.getByRole('button', { name: /^Ждать до/ }).click()
  await until('the written wait', () => existsSync(user.path(WAITS)))
  await user.crashMain()
  const [wait] = user.read(WAITS).waits
  user.write(WAITS, { v: 1, waits: [{ ...wait, fireAt: Date.now() - 1000 }] })
  await start()
  await asked('Продолжай')
  await until('the end of the wait', () => user.read(WAITS).waits.length === 0)
  expect(model.requests.filter(({ prompts }) => prompts.at(-1) === 'Продолжай')).toHaveLength(1)
})
