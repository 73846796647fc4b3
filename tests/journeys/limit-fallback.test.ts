import { existsSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { startTarget } from '#main/base/http/testing'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'
import { screenShows, typeLine } from './support/terminal.ts'

const SETTINGS = '.config/YeltoCode/settings.json'
const WAITS = '.yeltocode/limit-wait.json'
const HOUR = 3_600_000

const user = createAgentUser()

const clock = (at: number, format: Intl.DateTimeFormatOptions, language = 'ru') =>
  new Date(at).toLocaleTimeString(language, { hour: 'numeric', minute: '2-digit', ...format })

const codexWindow = (usedPercent: number, windowDurationMins: number) => ({
  usedPercent,
  windowDurationMins,
  resetsAt: Math.floor(Date.now() / 1000) + 5400,
})
const FREE_CODEX = {
  AGENT_CODEX_ANSWERS: JSON.stringify({
    'account/read': { account: { type: 'chatgpt', planType: 'plus' }, requiresOpenaiAuth: true },
    'account/rateLimits/read': { rateLimits: { primary: codexWindow(10, 300), secondary: codexWindow(20, 10_080) } },
  }),
}

async function startPane(page: Page, agent: 'claude' | 'codex'): Promise<string> {
  const { paneId } = (await user.call('POST', '/panes', { agent, workspaceId: 'w1' })).value
  await screenShows(page, paneId, agent === 'claude' ? /❯/ : /›/)
  return paneId
}
/** Without the starts in which Codex is only asked for its limits. */
const runsIn = (paneId: string, program: 'claude' | 'codex') =>
  user.sessions(program).filter(({ env }) => env.YELTO_PANE_ID === paneId)
const typedInto = (program: 'claude' | 'codex', paneId: string) =>
  runsIn(paneId, program)
    .flatMap((run) => run.input())
    .map(({ data }) => data)
    .join('')

test('a pane at its limit moves to the other program by itself, unless the limit is reset soon', async () => {
  user.write(SETTINGS, { ...user.read(SETTINGS), limitFallbackMode: 'auto' })
  const page = await user.start(FREE_CODEX)
  const paneId = await startPane(page, 'claude')
  const banner = page.locator('.limit-banner')

  const soon = Date.now() + 10 * 60_000
  await typeLine(page, paneId, `лимит ${clock(soon, { hour12: true }, 'en')}`)
  const until3 = clock(Math.floor(soon / 60_000) * 60_000 + 180_000, { hour: '2-digit' })
  // With its date when that is tomorrow.
  const wait = new RegExp(`Продолжу сам в (\\d\\d\\.\\d\\d )?${until3}`)
  await until('the wait', async () => wait.test((await banner.textContent()) ?? ''))

  const reset = Date.now() + 3 * HOUR
  await typeLine(page, paneId, `лимит ${clock(reset, { hour12: true }, 'en')}`)
  const offer = await until('the countdown', async () => {
    const text = await banner.textContent()
    return text?.includes('с продолжу: Codex · основной') && text
  })
  expect(offer).toContain('Лимит Claude (сессия, до ')
  await until('Codex', () => runsIn(paneId, 'codex').length === 1)
  await until('the prompt', () => typedInto('codex', paneId).includes('Продолжи выполнение последнего запроса'))
  await until('the end of the banner', async () => (await banner.count()) === 0)
})

test('a pane in a window of its own moves to the other program too', async () => {
  const page = await user.start(FREE_CODEX)
  const paneId = await startPane(page, 'claude')
  await page.evaluate(() => yelto.popoutWorkspace('w1'))
  const window = await user.pageWith('popout=')
  await screenShows(window, paneId, /❯/)
  await typeLine(window, paneId, `лимит ${clock(Date.now() + 3 * HOUR, { hour12: true }, 'en')}`)
  await window.getByRole('button', { name: 'Продолжить: Codex · основной' }).waitFor()
  // By the keyboard, which a terminal keeps to itself.
  await window.keyboard.press('Control+Shift+F6')
  await window.keyboard.press('Enter')
  await screenShows(window, paneId, /Готово: Продолжи выполнение/)
  expect(runsIn(paneId, 'codex')).toHaveLength(1)
})

test('a wait outlives a crash and fires once, but never into a draft', async () => {
  const service = await startTarget()
  onTestFinished(service.close)
  const env = { YELTO_CLAUDE_SERVICE: service.url }
  let page = await user.start(env)
  const free = await startPane(page, 'claude')
  const busy = await startPane(page, 'claude')
  const soon = clock(Date.now() + 10 * 60_000, { hour12: true }, 'en')
  for (const paneId of [free, busy]) await typeLine(page, paneId, `лимит ${soon}`)
  const waits = () => (existsSync(user.path(WAITS)) ? user.read(WAITS).waits : [])
  await until('the waits', () => waits().length === 2)
  await page.locator(`[data-pane-id="${busy}"] .xterm-helper-textarea`).focus()
  await page.keyboard.type('черновик')
  await screenShows(page, busy, /черновик/)

  await user.crashMain()
  user.write(WAITS, { v: 1, waits: waits().map((wait: object) => ({ ...wait, fireAt: Date.now() - 1000 })) })
  page = await user.start(env)
  await screenShows(page, free, /Готово: Продолжай/)
  await until(
    'the end of the wait',
    () =>
      waits()
        .map(({ paneId }: { paneId: string }) => paneId)
        .join() === busy,
  )
  // The other one is tried again in a minute.
  await until('the refusal', () => waits()[0].attempts >= 1)
  expect(typedInto('claude', busy)).not.toContain('Продолжай')
  expect(typedInto('claude', free).split('Продолжай')).toHaveLength(2)
})
