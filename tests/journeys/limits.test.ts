import { createServer } from 'node:http'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'

const user = createAgentUser()

const codexWindow = (usedPercent: number, windowDurationMins: number) => ({
  usedPercent,
  windowDurationMins,
  resetsAt: Math.floor(Date.now() / 1000) + 5400,
})
const CODEX_ANSWERS = JSON.stringify({
  'account/rateLimits/read': { rateLimits: { primary: codexWindow(42, 300), secondary: codexWindow(91, 10_080) } },
})

/** The vendor's usage service; notes the tokens of those who ask. */
async function startUsageService() {
  const asked: unknown[] = []
  const server = createServer(({ headers }, response) => {
    asked.push(headers.authorization)
    const resets_at = new Date(Date.now() + 3_600_000).toISOString()
    response.end(JSON.stringify({ five_hour: { utilization: 30, resets_at }, seven_day_opus: null }))
  })
  const url = `http://127.0.0.1:${await listenOn(server)}/usage`
  onTestFinished(() => closeServer(server))
  return { url, asked }
}

const gauges = (page: Page) => page.locator('.title-right').getByRole('img')

test('the header shows what is left of both subscriptions, and the user chooses the gauges', {
  timeout: 180_000,
}, async () => {
  user.write('.claude/.credentials.json', { claudeAiOauth: { accessToken: 'test-token', expiresAt: Date.now() + 1e9 } })
  const usage = await startUsageService()
  const env = { AGENT_CODEX_ANSWERS: CODEX_ANSWERS, YELTO_CLAUDE_USAGE_URL: usage.url }
  let page = await user.start(env)

  await gauges(page).and(page.getByLabel('Claude — Сессия (5 часов): 70 из 100%')).waitFor()
  // Codex is asked by the first look of the watch.
  await gauges(page).and(page.getByLabel('Codex — 5ч: 58 из 100%')).waitFor({ timeout: 60_000 })
  await gauges(page).and(page.getByLabel('Codex — Неделя: 9 из 100%')).waitFor()
  expect(await page.locator('.limit-pill[data-low]').count()).toBe(1)
  expect(usage.asked).toEqual(['Bearer test-token'])
  const [run, ...more] = user.agents.runs('codex').filter(({ args }) => args[0] === 'app-server')
  expect(more).toEqual([])
  const messages = run?.input().map(({ data }) => JSON.parse(data).method)
  expect(messages).toEqual(['initialize', 'initialized', 'account/rateLimits/read'])

  await page.getByRole('button', { name: 'Лимиты подписок Claude и Codex' }).press('Enter')
  await page.getByText('осталось 9%').click()
  await page.getByRole('button', { name: 'Назад' }).click()
  await until('one gauge of Codex', async () => (await gauges(page).count()) === 2)
  await until('the saved choice', () => user.read('.config/YeltoCode/settings.json').limitsHidden?.length)
  await user.quit()
  page = await user.start(env)
  await gauges(page).and(page.getByLabel('Codex — 5ч: 58 из 100%')).waitFor({ timeout: 60_000 })
  expect(await gauges(page).count()).toBe(2)
})
