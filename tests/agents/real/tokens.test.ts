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
      // The second turn goes on in a copy of the conversation.
      if (agent === 'claude' && turn === 1) {
        await givePrompt(user, paneId, '/branch')
        await screenShows(page, paneId, /Branched/)
      }
      // Two requests, the first of which is answered in two parts.
      await givePrompt(user, paneId, `потрать ${tokens}; объяви Сейчас посмотрю; выполни ls; ответь итог${turn}`)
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
        claude: { input: 420, output: 100, cacheRead: 14_000, total: 14_520 },
        codex: { input: 820, output: 180, cacheRead: 2200, total: 3200 },
      },
      rolling: { fiveHour: { requests: 8 } },
    })
  await page.keyboard.press('Control+Alt+U')
  const shown = await page.getByRole('region', { name: 'Всего' }).innerText()
  for (const text of ['18k', 'Ввод 1,2k', 'Вывод 280', 'Кэш-чтение 16k', 'claude 15k', 'codex 3,2k']) {
    expect(shown).toContain(text)
  }
})
