import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { type AgentHome, createAgentHome } from '../agents/home.ts'
import { createPlace, type Place, type RunningApplication, startApplication, until } from './support/application.ts'
import { startDisplay, type TestDisplay } from './support/display.ts'
import { SETTLED, savedState, screenShows, typeLine, workspace } from './support/terminal.ts'

let display: TestDisplay
let place: Place
let agents: AgentHome
let application: RunningApplication | undefined

beforeAll(async () => {
  display = await startDisplay()
})
afterAll(() => display.close())
beforeEach(() => {
  agents = createAgentHome()
  place = createPlace()
  // The agents' own settings are only touched from the ordinary data folders below the home folder.
  write('.config/YeltoCode/settings.json', SETTLED)
  write('.config/YeltoCode/state.json', savedState(workspace('w1', agents.project, [])))
})
afterEach(async () => {
  await application?.quit()
  application = undefined
  agents.remove()
  place.remove()
})

function write(file: string, content: unknown) {
  const path = join(agents.home, file)
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, JSON.stringify(content))
}

const start = async () => {
  application = await startApplication({
    place,
    display: display.name,
    env: { ...agents.env, YELTO_DATA_DIR: '', YELTO_SMOKE: '' },
  })
  return application.page
}

const savedPane = () => {
  const state = JSON.parse(readFileSync(join(agents.home, '.config/YeltoCode/state.json'), 'utf8'))
  return state.workspaces[0].panes[0]
}
const statusOf = (page: Page, paneId: string) =>
  page.evaluate(async (id) => {
    const statuses = (await yelto.agentStatuses?.()) as { paneId: string; status: string }[]
    return statuses.find((each) => each.paneId === id)?.status
  }, paneId)

test.each([
  ['claude', /Claude/],
  ['codex', /Codex/],
] as const)('%s starts from the launch screen, reports its turns and is resumed', async (program, name) => {
  const page = await start()
  await page.locator('.launch').getByRole('button', { name }).first().click()
  const paneId = await until('the pane', () => page.locator('[data-pane-id]').first().getAttribute('data-pane-id'))
  const run = await until('the program', () => agents.runs(program)[0])
  expect(run.cwd).toBe(agents.project)
  expect(run.env).toMatchObject({ TERM: 'xterm-256color', YELTO_PANE_ID: paneId })

  await screenShows(page, paneId, /[›❯>]/)
  await page.waitForTimeout(500)
  await typeLine(page, paneId, 'думай 2; ответь 42')
  await until('work', async () => (await statusOf(page, paneId)) === 'working')
  await until('the end of the turn', async () => (await statusOf(page, paneId)) === 'idle', 30_000)
  expect(await page.evaluate((id) => yelto.lastResponse?.(id), paneId)).toContain('42')

  const sessionId = await until('the saved session', () => savedPane().agentSessionId)
  await application?.quit()
  await start()
  const next = await until('the resumed program', () => agents.runs(program)[1])
  expect(next.args.join(' ')).toMatch(new RegExp(`resume ${sessionId}`))
})
