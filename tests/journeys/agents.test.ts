import { expect, test } from 'vitest'
import { createAgentUser, followStatuses, statusOf } from './support/agents.ts'
import { until } from './support/application.ts'
import { savedState, screenOf, screenShows, typeLine, workspace } from './support/terminal.ts'

const user = createAgentUser()

const PROGRAMS = [
  ['claude', /Claude/],
  ['codex', /Codex/],
  ['opencode', /OpenCode/],
] as const

test('each program starts from the launch screen, reports its turns and is resumed', async () => {
  const STATE = '.config/YeltoCode/state.json'
  user.write(STATE, savedState(...PROGRAMS.map(([program]) => workspace(program, user.agents.project, []))))
  let page = await user.start()
  const open = (program: string) => page.locator('.sidebar .ws-row', { hasText: program }).click()
  const sessions: Record<string, string> = {}
  for (const [program, name] of PROGRAMS) {
    await open(program)
    const view = page.locator('.workspace-view:not([hidden])')
    await view.locator('.launch').getByRole('button', { name }).first().click()
    const paneId = await until('the pane', () => view.locator('[data-pane-id]').first().getAttribute('data-pane-id'))
    const run = await until('the program', () => user.sessions(program)[0])
    expect(run.cwd).toBe(user.agents.project)
    expect(run.env).toMatchObject({ TERM: 'xterm-256color', YELTO_PANE_ID: paneId })

    await screenShows(page, paneId, /[›❯>]|ctrl\+p/)
    await page.waitForTimeout(500)
    const statusesOf = await followStatuses(page)
    await typeLine(page, paneId, 'думай 2; ответь 42')
    await until('work', async () => (await statusesOf(paneId)).includes('working'))
    await until('the end of the turn', async () => (await statusOf(page, paneId)) === 'idle')
    await expect.poll(() => page.evaluate((id) => yelto.lastResponse(id), paneId)).toContain('42')
    sessions[program] = await until('the saved session', () => {
      const { workspaces } = user.read(STATE)
      return workspaces.find(({ id }: { id: string }) => id === program).panes[0]?.agentSessionId
    })
  }

  await user.quit()
  page = await user.start()
  for (const [program] of PROGRAMS) {
    await open(program)
    const next = await until('the resumed program', () => user.sessions(program)[1])
    expect(next.args.join(' ')).toMatch(new RegExp(`(resume|--session) ${sessions[program]}`))
  }
})

test('Escape leaves the settings that were moved aside, and the agent beside them works on', async () => {
  const page = await user.start()
  await page.locator('.launch').getByRole('button', { name: /Codex/ }).first().click()
  const paneId = await until('the pane', () => page.locator('[data-pane-id]').first().getAttribute('data-pane-id'))
  await screenShows(page, paneId, '›')
  await typeLine(page, paneId, 'думай 60')
  await until('work', async () => (await statusOf(page, paneId)) === 'working')

  await page.keyboard.press('Control+Comma')
  await page.getByRole('button', { name: 'Не заслонять' }).click()
  await page.locator('.workspace-view:not([hidden]) .xterm').waitFor()
  await page.keyboard.press('Escape')
  await page.locator('.settings').waitFor({ state: 'detached' })
  await until('the keyboard in the terminal', () => page.evaluate(() => !!document.activeElement?.closest('.xterm')))
  // An Escape that had gone there would have come before these letters.
  await page.keyboard.type('дальше')
  await screenShows(page, paneId, 'дальше')
  expect(await screenOf(page, paneId)).not.toContain('interrupted')
})
