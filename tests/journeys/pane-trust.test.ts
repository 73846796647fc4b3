// Panes in a project that names programs ask once whether the user trusts it, show that they wait, and take his answer.
import { expect, test } from 'vitest'
import { initRepo } from '#main/base/git/testing'
import { createAgentUser } from './support/agents.ts'
import { until, windowGone } from './support/application.ts'
import { answerBox } from './support/dialogs.ts'
import { savedState, screenShows, workspace } from './support/terminal.ts'

const user = createAgentUser()

const PANES = [
  { id: 'c1', agent: 'claude', title: 'Claude', agentSessionId: 'a1b2c3d4-0000-4000-8000-000000000001' },
  { id: 'o1', agent: 'custom', engineId: 'opencode', customCommand: 'opencode', title: 'OpenCode' },
]

test('one question holds for the start of all panes, and only his own restart asks again', async () => {
  const project = initRepo(user.agents.project, { 'opencode.json': '{}' })
  project.write({ '.git/hooks/pre-commit': '#!/bin/sh\n' }, 0o755)
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', project.root, PANES)))
  const page = await user.start({ AGENT_OPENCODE_VERSION: '1.19.5' })
  const waiting = () => page.evaluate(async () => (await yelto.attentionList())?.map(({ refId }) => refId).sort())

  const dialog = await user.pageWith('/dialog')
  await until('both panes wait', async () => (await waiting())?.join() === 'c1,o1')
  await expect.poll(() => page.locator('.terminal-badge').allInnerTexts()).toEqual(Array(2).fill('Ждёт вашего ответа'))
  expect(await dialog.getByRole('alertdialog').innerText()).toContain('хуки Git (pre-commit)')
  await page.locator('[data-pane-id="c1"] .xterm-helper-textarea').focus()
  await page.keyboard.type('сначала тесты')
  await page.locator('.terminal-badge', { hasText: 'оставлю в строке ввода: сначала тесты' }).waitFor()
  await dialog.keyboard.press('Escape').catch(windowGone)

  const ended = page.locator('.terminal-exit-text', { hasText: 'код 1' })
  const restart = page.getByRole('button', { name: 'Перезапустить' })
  await ended.waitFor()
  await screenShows(page, 'c1', /❯ сначала тесты\n/)
  expect(await waiting()).toEqual([])

  await restart.click()
  await answerBox(user, 'Работать без них')
  await ended.waitFor()
  await restart.click()
  await answerBox(user, 'Доверяю')
  await screenShows(page, 'o1', 'Ask anything')
})
