import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { folderAt, initRepo } from '#main/git/testing'
import { createAgentUser } from '../../journeys/support/agents.ts'
import { until } from '../../journeys/support/application.ts'
import { screenOf, screenShows } from '../../journeys/support/terminal.ts'
import { startModelService } from './model-service.ts'
import { PROGRAMS } from './panes.ts'

const SETTINGS = '.config/YeltoCode/settings.json'
const NO_NETWORK = 'http://127.0.0.1:9'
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
  const start = () =>
    user.start({
      PATH: `${PROGRAMS}:${process.env.PATH}`,
      TMPDIR: user.path('tmp'),
      HTTP_PROXY: NO_NETWORK,
      HTTPS_PROXY: NO_NETWORK,
      NO_PROXY: '127.0.0.1,localhost',
      ANTHROPIC_BASE_URL: new URL(model.url).origin,
      ANTHROPIC_API_KEY: 'local',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    })
  return { model, main, start }
}

test('Claude Code and Codex change one project in their copies and release in turn, with no question of trust', async () => {
  const { model, main, start } = await prepare()
  const page = await start()
  const panes: Record<string, string> = {}
  for (const agent of ['claude', 'codex']) {
    panes[agent] = (await user.call('POST', '/panes', { agent, workspaceId: 'w1' })).value.paneId
  }
  await until('both copies', async () => (await page.locator('.ph-copy').count()) === 2)

  const script = `node "${user.path('.yeltocode/yelto-release.mjs')}"`
  for (const [agent, paneId] of Object.entries(panes)) {
    const text = `спроси echo ${agent} > ${agent}.txt && ${script} start ${agent} && ${script} done`
    expect((await user.call('POST', '/panes/submit', { paneId, text, waitReady: true })).value.ok).toBe(true)
    const question = /1\.\s*Yes/
    await screenShows(page, paneId, question, 60_000)
    // A key that comes before the program listens is lost.
    await until('the answer taken', async () => {
      await page.evaluate((id) => yelto.ptyInput?.(id, '\r'), paneId)
      await sleep(500)
      return !question.test(await screenOf(page, paneId))
    })
    const told = (body: string) =>
      body.includes(`echo ${agent}`) && body.includes('ВЫПУЩЕНО. Очередь выпуска освобождена.')
    const heard = await until(`the release of ${agent}`, () => model.bodies.find(told), 60_000)
    expect(heard).toContain(
      `ПАРАЛЛЕЛЬНАЯ РАБОТА (YeltoCode). Окно работает в своей копии проекта ${main.root}-worktrees/p-`,
    )
  }
  expect([main.committed(), main.git('status', '--porcelain')]).toEqual([['a.txt', 'claude.txt', 'codex.txt'], ''])
  expect(main.git('log', '--format=%s')).toContain('Выпущенное другими окнами — в копию')
})

test('a conversation that Claude Code began in the main folder goes on in a copy, and hears how to release', async () => {
  const { model, main, start } = await prepare()
  main.git('checkout', '--detach')
  let page = await start()
  const { paneId } = (await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1' })).value
  const say = async (word: string) => {
    await until('the pane', () => page.evaluate((id) => yelto.ptyHas?.(id), paneId))
    await user.call('POST', '/panes/submit', { paneId, text: `ответь ${word}`, waitReady: true })
    await until(word, async () => (await page.evaluate((id) => yelto.lastResponse?.(id), paneId)) === word, 60_000)
  }
  await say('раз')
  await user.quit()

  main.git('checkout', 'main')
  page = await start()
  await say('два')
  expect(model.requests.at(-1)?.prompts).toEqual(['ответь раз', 'ответь два'])
  expect(model.bodies.at(-1)).toContain('ПАРАЛЛЕЛЬНАЯ РАБОТА (YeltoCode).')
  expect(model.bodies.at(-1)).toContain(`Primary working directory: ${main.root}-worktrees/p-`)
})
