import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createAgentUser, statusOf } from '../../journeys/support/agents.ts'
import { until } from '../../journeys/support/application.ts'
import { screenShows } from '../../journeys/support/terminal.ts'
import { givePrompt } from './application.ts'
import { startModelService } from './model-service.ts'
import { PROGRAMS } from './programs.ts'

const NO_NETWORK = 'http://127.0.0.1:9'

const user = createAgentUser()
let model: Awaited<ReturnType<typeof startModelService>>

beforeEach(async () => {
  model = await startModelService()
  const project = realpathSync(user.agents.project)
  writeFileSync(user.path('.bash_profile'), `export PATH='${PROGRAMS}':"$PATH"\n`)
  user.write('.claude.json', {
    hasCompletedOnboarding: true,
    customApiKeyResponses: { approved: ['local'], rejected: [] },
    projects: { [project]: { hasTrustDialogAccepted: true } },
  })
  mkdirSync(user.path('.codex'), { recursive: true })
  writeFileSync(
    user.path('.codex/config.toml'),
    `model = "gpt-6-sol"
model_provider = "local"
check_for_update_on_startup = false
model_providers.local = { name = "Local", base_url = "${model.url}", wire_api = "responses" }
projects."${project}".trust_level = "trusted"
`,
  )
})
afterEach(() => model.close())

test('the usage panel shows the tokens that the model reported to Claude Code and to Codex', async () => {
  const page = await user.start({
    PATH: `${PROGRAMS}:${process.env.PATH}`,
    HTTP_PROXY: NO_NETWORK,
    HTTPS_PROXY: NO_NETWORK,
    NO_PROXY: '127.0.0.1,localhost',
    ANTHROPIC_BASE_URL: new URL(model.url).origin,
    ANTHROPIC_API_KEY: 'local',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
  })
  for (const [agent, turns] of [
    ['claude', ['100 20 3000', '110 30 4000']],
    ['codex', ['200 40 500', '210 50 600']],
  ] as const) {
    const { paneId } = (await user.call('POST', '/panes', { agent, workspaceId: 'w1' })).value
    await screenShows(page, paneId, /[›❯]/, 60_000)
    for (const [turn, tokens] of turns.entries()) {
      const text = `потрать ${tokens}; ответь итог${turn}`
      await givePrompt(user, paneId, text)
      await until(
        'the answer',
        async () => (await page.evaluate((id) => yelto.lastResponse(id), paneId)) === `итог${turn}`,
      )
      await until('the end of the turn', async () => (await statusOf(page, paneId)) === 'idle')
    }
  }

  await expect
    .poll(() => page.evaluate(() => yelto.usageSummary(true)), { timeout: 30_000 })
    .toMatchObject({
      bySource: {
        claude: { input: 210, output: 50, cacheRead: 7000, total: 7260 },
        codex: { input: 410, output: 90, cacheRead: 1100, total: 1600 },
      },
      rolling: { fiveHour: { requests: 4 } },
    })
  await page.keyboard.press('Control+Alt+U')
  const shown = await page.getByRole('region', { name: 'Всего' }).innerText()
  for (const text of ['8,9k', 'Ввод 620', 'Вывод 140', 'Кэш-чтение 8,1k', 'claude 7,3k', 'codex 1,6k']) {
    expect(shown).toContain(text)
  }
})
