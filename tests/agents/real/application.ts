import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { folderAt, initRepo } from '#main/base/git/testing'
import { createAgentUser } from '../../journeys/support/agents.ts'
import { until } from '../../journeys/support/application.ts'
import { screenOf, screenShows } from '../../journeys/support/terminal.ts'
import { startModelService } from './model-service.ts'
import { PROGRAMS } from './programs.ts'

const SETTINGS = '.config/YeltoCode/settings.json'
const NO_NETWORK = 'http://127.0.0.1:9'

/** Gives the pane's program a prompt, however long that takes to start: on a busy machine it may be over a minute. */
export async function givePrompt(
  user: Pick<ReturnType<typeof createAgentUser>, 'call'>,
  paneId: string,
  text: string,
): Promise<void> {
  let answer: unknown
  const isTaken = async () => {
    const { value } = await user.call('POST', '/panes/submit', { paneId, text, waitReady: true })
    answer = value
    return value.ok === true
  }
  await until(`${paneId} takes "${text}"`, isTaken, 120_000).catch((cause) => {
    throw new Error(JSON.stringify(answer), { cause })
  })
}

/** Says yes when the pane's program asks whether it may use a tool. */
export async function allowTool(page: Page, paneId: string): Promise<void> {
  const question = /1\.\s*Yes/
  await screenShows(page, paneId, question, 60_000)
  // A key that comes before the program listens is lost.
  await until('the answer taken', async () => {
    await page.evaluate((id) => yelto.ptyInput(id, '\r'), paneId)
    await sleep(500)
    return !question.test(await screenOf(page, paneId))
  })
}

/** The whole application for a user who has the real programs, a model on this machine and a project in git. */
export function createRealUser() {
  const user = createAgentUser()
  async function prepare() {
    const model = await startModelService()
    onTestFinished(model.close)
    const main = initRepo(realpathSync(user.agents.project), { 'a.txt': '' })
    writeFileSync(user.path('.bash_profile'), `export PATH='${PROGRAMS}':"$PATH"\nPS1='$ '\n`)
    mkdirSync(user.path('tmp'))
    user.write(SETTINGS, { ...user.read(SETTINGS), claudeCmd: 'claude --permission-mode default' })
    user.write('.claude.json', {
      hasCompletedOnboarding: true,
      customApiKeyResponses: { approved: ['local'], rejected: [] },
      projects: { [main.root]: { hasTrustDialogAccepted: true } },
    })
    folderAt(user.path('.codex')).write({
      'config.toml': `
model = "gpt-6-sol"
model_provider = "local"
check_for_update_on_startup = false
model_providers.local = { name = "Local", base_url = "${model.url}", wire_api = "responses" }
projects."${main.root}".trust_level = "trusted"
`,
    })
    const start = (env: Record<string, string> = {}) =>
      user.start({
        PATH: `${PROGRAMS}:${process.env.PATH}`,
        TMPDIR: user.path('tmp'),
        HTTP_PROXY: NO_NETWORK,
        HTTPS_PROXY: NO_NETWORK,
        NO_PROXY: '127.0.0.1,localhost',
        ANTHROPIC_BASE_URL: new URL(model.url).origin,
        ANTHROPIC_API_KEY: 'local',
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
        ...env,
      })
    return { model, main, start }
  }
  return { user, prepare }
}
