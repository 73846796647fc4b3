import { existsSync, mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { createAgentUser } from '../../journeys/support/agents.ts'
import { until } from '../../journeys/support/application.ts'
import { startKeyring } from '../../journeys/support/keyring.ts'
import { screenShows } from '../../journeys/support/terminal.ts'
import { givePrompt } from './application.ts'
import { startModelService } from './model-service.ts'
import { PROGRAMS } from './programs.ts'
import { claudeToken, codexLogin, subscriptionFiles } from './subscriptions.ts'

/** On a busy machine a program takes this long to start with a conversation. */
const START_MS = 90_000
const NO_NETWORK = 'http://127.0.0.1:9'
/** For the main process, whose clock is then past every reset that the programs have told of. */
const HOURS_LATER = '--import=data:text/javascript,Date.now=(now=>()=>now()+6*36e5)(Date.now)'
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

function start(env: Record<string, string> = {}): Promise<Page> {
  const service = new URL(model.url).origin
  return user.start({
    PATH: searchPath(),
    HTTP_PROXY: NO_NETWORK,
    HTTPS_PROXY: NO_NETWORK,
    NO_PROXY: '127.0.0.1,localhost',
    YELTO_CLAUDE_SERVICE: model.url,
    YELTO_CODEX_SERVICE: model.url,
    YELTO_CLAUDE_USAGE_URL: `${service}/api/oauth/usage`,
    ANTHROPIC_BASE_URL: service,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    CLAUDE_CODE_MAX_RETRIES: '0',
    ...env,
  })
}

/** Has the program work until its vendor refuses; answers the pane. */
async function reachLimit(agent: string): Promise<string> {
  const { paneId } = (await user.call('POST', '/panes', { agent, workspaceId: 'w1' })).value
  await givePrompt(user, paneId, 'лимит сразу')
  return paneId
}
const asked = (prompt: string, limit = START_MS) =>
  until(prompt, () => model.requests.find(({ prompts }) => prompts.at(-1)?.startsWith(prompt)), limit)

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

test.each([
  ['claude', 'has chosen to wait'],
  ['codex', 'has chosen to wait'],
  ['claude', 'leaves that to the program'],
])('%s whose user %s goes on after the reset, also when the application was closed', async (agent, wish) => {
  const page = await start()
  const paneId = await reachLimit(agent)
  if (wish === 'has chosen to wait') {
    await page.getByRole('button', { name: /^Ждать до/ }).click()
    await until('the written wait', () => existsSync(user.path(WAITS)) && user.read(WAITS).waits.length > 0)
    await user.crashMain()
  } else {
    // As long as that is offered, the application itself does not wait.
    await page.getByRole('button', { name: 'Продолжить: Codex' }).waitFor()
    await screenShows(page, paneId, /Continuing automatically at .* esc to cancel/)
    await user.quit()
  }
  await start({ NODE_OPTIONS: HOURS_LATER })
  // A pane that is not ready is tried again a minute later.
  await asked('Продолжай', 2 * START_MS)
  await until('the end of the wait', () => user.read(WAITS).waits.length === 0)
  expect(model.requests.filter(({ prompts }) => prompts.at(-1) === 'Продолжай')).toHaveLength(1)
})

test('a conversation moves on by itself, with all that the user has set up, and to no account twice', async () => {
  const settings = '.config/YeltoCode/settings.json'
  user.write(settings, { ...user.read(settings), limitFallbackMode: 'auto' })
  writeFileSync(user.path('.codex/AGENTS.md'), 'Никогда не пушь.')
  // Claude Code's vendor tells that nothing is left. Those of Codex refuse as well, but tell that something is.
  const resetsAt = Math.floor(Date.now() / 1000) + 3 * 3600
  model.accounts.usedUp.set('claude', { window: 'seven_day', resetsAt: resetsAt + 200_000 })
  for (const name of ['codex', 'work', 'private']) {
    model.accounts.usedUp.set(name, { window: 'five_hour', resetsAt, untold: true })
  }
  const keyring = await startKeyring()
  onTestFinished(keyring.close)
  const page = await start(keyring.env)
  // Its vendor tells nobody what is left there, so that only a click leads to it.
  const spare = `${await page.evaluate(() => yelto.netAddAccount('claude', 'spare'))}`
  await page.evaluate(([id = '', token = '']) => yelto.netSetAccountToken(id, token), [spare, claudeToken('spare')])
  const ids: string[] = []
  for (const name of ['work', 'private']) {
    const id = `${await page.evaluate((name) => yelto.netAddAccount('codex', name), name)}`
    writeFileSync(user.path(`.yeltocode/accounts/${id.replace(':', '_')}/codex/auth.json`), codexLogin(name))
    ids.push(id)
  }
  const { paneId } = (await user.call('POST', '/panes', { agent: 'codex', workspaceId: 'w1' })).value
  await givePrompt(user, paneId, 'почини вход')

  const waits = () => existsSync(user.path(WAITS)) && user.read(WAITS).waits[0]?.accountId === ids[1]
  await until('the wait on the last account', waits, 4 * START_MS)
  expect(model.requests.map(({ account }) => account)).toEqual(['codex', 'work', 'private'])
  for (const body of model.bodies) expect(body).toContain('Никогда не пушь.')
  expect(await page.locator(`[data-pane-id="${paneId}"] .pane-head`).textContent()).toContain('private')
}, 500_000)

test('a Codex pane goes on with its whole conversation when another account has signed in', async () => {
  const page = await start()
  const { paneId } = (await user.call('POST', '/panes', { agent: 'codex', workspaceId: 'w1' })).value
  async function ask(text: string, answer: RegExp) {
    await givePrompt(user, paneId, text)
    await until(`${answer}`, () =>
      page.evaluate((id) => yelto.lastResponse(id), paneId).then((told) => answer.test(told)),
    )
  }
  async function restart() {
    await page.locator(`[data-pane-id="${paneId}"]`).getByRole('button', { name: 'Действия панели' }).click()
    await page.getByRole('menuitem', { name: /^Модель и усилия/ }).click()
    await page.getByRole('button', { name: /^↻ Перезапустить/ }).click()
    await page.locator('.agent-popover').waitFor({ state: 'detached' })
  }
  await ask('ответь раз', /^раз$/)
  writeFileSync(user.path('.codex/auth.json'), codexLogin('second', 'account-2'))
  await restart()
  // What the model has thought for the account before is locked for this one.
  await ask('ответь два', /Перезапустите панель/)
  await restart()
  await ask('ответь три', /^три$/)
  expect(model.requests.at(-1)).toMatchObject({
    account: 'second',
    prompts: ['ответь раз', 'ответь два', 'ответь три'],
  })
})
