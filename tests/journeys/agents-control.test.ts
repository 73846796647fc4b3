import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, statSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AgentRun } from '../agents/home.ts'
import { createAgentUser, followStatuses, statusOf } from './support/agents.ts'
import { until } from './support/application.ts'
import { screenOf, screenShows } from './support/terminal.ts'

const SETTINGS = '.claude/settings.json'
const OWN = { model: 'x', hooks: { Stop: [{ hooks: [{ type: 'command', command: 'echo mine' }] }] } }

const user = createAgentUser({ shared: true })
const service = createServer((_request, answer) => answer.end())
let env: Record<string, string>
let page: Page

beforeAll(async () => {
  service.listen(0, '127.0.0.1')
  await once(service, 'listening')
  env = {
    CLAUDECODE: '1',
    YELTO_CLAUDE_SERVICE: `http://127.0.0.1:${(service.address() as AddressInfo).port}`,
  }
  user.write(SETTINGS, OWN)
  chmodSync(user.path(SETTINGS), 0o600)
  page = await user.start(env)
})
afterAll(() => {
  service.closeAllConnections()
  service.close()
})

const typed = (run: AgentRun) => run.input().map(({ data }) => data)
/** A program that stood still reads the Enter in one piece with it. */
const isContinued = (run: AgentRun) => typed(run).some((text) => text.includes('Продолжай'))

const runsIn = (paneId: string) => user.sessions('claude').filter(({ env }) => env.YELTO_PANE_ID === paneId)

async function startClaude(more = {}) {
  const { value } = await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1', ...more })
  const run = await until('the program', () => runsIn(value.paneId)[0])
  return { paneId: value.paneId, run }
}
const submit = async (paneId: string, text: string) =>
  (await user.call('POST', '/panes/submit', { paneId, text })).value.ok

async function keepsDraft(paneId: string) {
  await page.locator(`[data-pane-id="${paneId}"] .xterm-helper-textarea`).focus()
  await page.keyboard.type('черновик')
  await screenShows(page, paneId, /[❯›] черновик$/m)
  expect(await submit(paneId, 'задача')).toBe(false)
  expect(await screenOf(page, paneId)).toMatch(/[❯›] черновик$/m)
  await page.keyboard.press('Control+C')
}

test('prompts wait for the human and never reach a shell; an agent learns what became of another', async () => {
  const { paneId, run } = await startClaude()
  await user.call('POST', '/agents/wait-ready', { paneId })
  const askedAt = Date.now()
  expect(await submit(paneId, 'раз\nдва\nтри\nчетыре\nпять')).toBe(true)
  const enter = await until('the prompt', () => run.input().find(({ data }) => data.endsWith('\r')))
  expect(typed(run).join('')).toBe('\x1b[200~раз\nдва\nтри\nчетыре\nпять\x1b[201~\r')
  // A program that is ready gets the text at once, but on a busy machine it reads it late.
  expect(enter.at - askedAt).toBeGreaterThan(440)

  await until('the answer', async () => (await statusOf(page, paneId)) === 'idle')
  await keepsDraft(paneId)

  const caller = { 'x-yelto-pane': paneId, 'x-yelto-workspace': 'w1' }
  const order = { agent: 'codex', title: 'Помощник', prompt: 'ответь 42', submit: true }
  const { value: helper } = await user.call('POST', '/agents/spawn', order, caller)
  await until('its answer', () =>
    user
      .sessions('codex')[0]
      ?.events()
      .some(({ event }) => event === 'finished'),
  )
  await keepsDraft(helper.paneId)
  await user.call('POST', '/agents/done', { result: '42' }, { 'x-yelto-pane': helper.paneId })
  await until('the outcome', () => typed(run).some((text) => text.includes('Сабагент Помощник#a1 — готово: 42.')))

  await until('its answer', () => run.events().filter(({ event }) => event === 'finished').length === 2)
  await user.call('POST', '/panes/send', { paneId, text: '/exit' })
  await screenShows(page, paneId, /\$$/)
  expect(await submit(paneId, `touch ${user.path('harm')}`)).toBe(false)
  expect(existsSync(user.path('harm'))).toBe(false)
})

test('a turn goes on after a network failure, and after the death of everything when the user wants it', async () => {
  const { paneId, run } = await startClaude()
  await submit(paneId, 'упади')
  await until('the continue', () => isContinued(run))
  await until('its answer', async () => (await statusOf(page, paneId)) === 'idle')

  await submit(paneId, 'думай 60')
  await until('work', async () => (await statusOf(page, paneId)) === 'working')
  await user.crash()
  page = await user.start(env)
  const resumed = await until('the resumed program', () => runsIn(paneId)[1])
  expect(resumed.args[0]).toBe('--resume')
  expect(await page.evaluate(() => yelto.turnOffers())).toMatchObject([{ paneId, agent: 'claude' }])
  expect(await page.evaluate((id) => yelto.turnResume([id]), paneId)).toBe(1)
  await until('the continue', () => isContinued(resumed))
})

test('hooks stand beside those of the user, report in order, and go without a trace', async () => {
  const { run } = await startClaude({ model: 'opus', effort: 'ultra' })
  expect(run.args.join(' ')).toMatch(/^--session-id [0-9a-f-]{36} --model opus --effort max$/)
  expect(run.env).toMatchObject({ CLAUDE_CODE_FORCE_SESSION_PERSISTENCE: '1', YELTO_BROWSER_TOKEN: '' })
  expect(run.env).not.toHaveProperty('CLAUDECODE')

  const script = user.path('.yeltocode/yelto-hook.mjs')
  // No program waits for them.
  const { hooks } = await until('the hooks', () => {
    const settings = user.read(SETTINGS)
    return settings.hooks.Stop.length > 1 && settings
  })
  const command = expect.stringContaining(script)
  expect(hooks.Stop).toEqual([...OWN.hooks.Stop, { hooks: [{ type: 'command', command }] }])
  expect(Object.keys(hooks)).toHaveLength(12)

  const panes = Array.from({ length: 30 }, (_, at) => `p${at}`)
  const statusesOf = await followStatuses(page)
  const report = async (paneId: string) => {
    for (const event of ['UserPromptSubmit', 'PermissionRequest', 'Stop']) {
      const env = { ...run.env, YELTO_PANE_ID: paneId }
      const hook = spawn(process.execPath, [script, event], { env, stdio: ['pipe', 'ignore', 'ignore'] })
      hook.stdin.end('{}')
      expect(await once(hook, 'exit')).toEqual([0, null])
    }
  }
  await Promise.all(panes.map(report))
  for (const paneId of panes) {
    // A script does not wait for a busy application to read its post.
    await until('the end of the turn', async () => (await statusesOf(paneId)).includes('idle'))
    expect(await statusesOf(paneId)).toEqual(['working', 'waiting', 'idle'])
  }

  await user.quit()
  const cleanUp = user.launch('--cleanup-integrations')
  expect(await once(cleanUp.child, 'exit')).toEqual([0, null])
  expect(user.read(SETTINGS)).toEqual(OWN)
  expect(statSync(user.path(SETTINGS)).mode & 0o777).toBe(0o600)
})
