import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import type { AgentProgram } from '../agents/home.ts'
import { createAgentUser, followStatuses, statusOf } from './support/agents.ts'
import { until } from './support/application.ts'
import { savedState, screenOf, screenShows, typeLine, workspace } from './support/terminal.ts'

const user = createAgentUser({ shared: true })
let page: Page

const PROGRAMS = [
  ['claude', /Claude/],
  ['codex', /Codex/],
  ['opencode', /OpenCode/],
] as const
const STATE = '.config/YeltoCode/state.json'

beforeAll(async () => {
  const names = ['aside', ...PROGRAMS.map(([program]) => program)]
  user.write(STATE, savedState(...names.map((name) => workspace(name, user.agents.project, []))))
  page = await user.start()
})

const open = (name: string) => page.locator('.sidebar .ws-row', { hasText: name }).click()
const view = () => page.locator('.workspace-view:not([hidden])')
const runsIn = (program: AgentProgram, paneId: string) =>
  user.sessions(program).filter(({ env }) => env.YELTO_PANE_ID === paneId)

test('Escape leaves the settings that were moved aside, and the agent beside them works on', async () => {
  await open('aside')
  await view().locator('.launch').getByRole('button', { name: /Codex/ }).first().click()
  const paneId = await until('the pane', () => view().locator('[data-pane-id]').first().getAttribute('data-pane-id'))
  await screenShows(page, paneId, '›')
  await typeLine(page, paneId, 'думай 60')
  await until('work', async () => (await statusOf(page, paneId)) === 'working')

  await page.keyboard.press('Control+Comma')
  await page.getByRole('button', { name: 'Не заслонять' }).click()
  await view().locator('.xterm').waitFor()
  await page.keyboard.press('Escape')
  await page.locator('.settings').waitFor({ state: 'detached' })
  await until('the keyboard in the terminal', () => page.evaluate(() => !!document.activeElement?.closest('.xterm')))
  // An Escape that had gone there would have come before these letters.
  await page.keyboard.type('дальше')
  await screenShows(page, paneId, 'дальше')
  expect(await screenOf(page, paneId)).not.toContain('interrupted')
  await user.call('POST', '/panes/close', { paneId })
})

test('each program starts from the launch screen, reports its turns and is resumed', async () => {
  const sessions: Record<string, { id: string; agentSessionId: string }> = {}
  for (const [program, name] of PROGRAMS) {
    await open(program)
    await view().locator('.launch').getByRole('button', { name }).first().click()
    const paneId = await until('the pane', () => view().locator('[data-pane-id]').first().getAttribute('data-pane-id'))
    const run = await until('the program', () => runsIn(program, paneId)[0])
    expect(run.cwd).toBe(user.agents.project)
    expect(run.env.TERM).toBe('xterm-256color')

    await screenShows(page, paneId, /[›❯>]|ctrl\+p/)
    await page.waitForTimeout(500)
    const statusesOf = await followStatuses(page)
    await typeLine(page, paneId, 'думай 2; ответь 42')
    await until('work', async () => (await statusesOf(paneId)).includes('working'))
    await until('the end of the turn', async () => (await statusOf(page, paneId)) === 'idle')
    await expect.poll(() => page.evaluate((id) => yelto.lastResponse(id), paneId)).toContain('42')
    sessions[program] = await until('the saved session', () => {
      const { workspaces } = user.read(STATE)
      const [pane] = workspaces.find(({ id }: { id: string }) => id === program).panes
      return pane?.agentSessionId && pane
    })
  }

  await user.quit()
  page = await user.start()
  for (const [program] of PROGRAMS) {
    const { id, agentSessionId } = sessions[program]!
    await open(program)
    const next = await until('the resumed program', () => runsIn(program, id)[1])
    expect(next.args.join(' ')).toMatch(new RegExp(`(resume|--session) ${agentSessionId}`))
  }
})
