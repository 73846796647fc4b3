// The commands that the dock offers to a new user, with the real programs as the agent and in the terminals.
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { until } from '../../journeys/support/application.ts'
import { createRealUser } from './application.ts'

const { user, prepare } = createRealUser()
const SETTINGS = '.config/YeltoCode/settings.json'
const PATIENCE = { timeout: 120_000 }
const TASK = 'сделай бота'

const dock = (page: Page) => page.getByRole('complementary', { name: 'YeltoAgent — Agent' })

/** Chooses the example in a new chat and adds what the model does with it. */
async function choose(page: Page, example: string, ...steps: string[]) {
  await dock(page).getByRole('button', { name: 'Новый чат' }).click()
  await page.getByRole('button', { name: example }).click()
  const input = dock(page).getByRole('textbox')
  await input.fill([await input.inputValue(), ...steps].join('; '))
  await input.press('Enter')
}

test.each(['claude', 'codex'])('%s carries out the examples of the dock, also in a new folder', async (yeltEngine) => {
  const { model, start } = await prepare()
  user.write(SETTINGS, { ...user.read(SETTINGS), yeltEngine })
  // Without this variable Claude Code asks the superuser for permissions.
  const page = await start({ IS_SANDBOX: '1' })
  const answered = (text: string) => dock(page).getByText(`Итог${text}`, { exact: true }).waitFor(PATIENCE)
  await page.getByText('Agent', { exact: true }).click()
  await choose(page, 'Что сейчас делают агенты?', 'вызови app_snapshot {}', 'ответь Никто не работает')
  await answered('Никто не работает')
  expect(model.bodies.at(-1)).toContain('activeWorkspaceId')

  const create = `вызови workspace_create ${JSON.stringify({ name: 'Бот', panes: [{ agent: 'claude' }, { agent: 'codex' }] })}`
  const sends = [1, 2].map((pane) => `вызови pane_send {"paneId": "<панель ${pane}>", "text": "${TASK}"}`)
  await choose(page, 'Новый воркспейс: claude и codex рядом', 'ответь Разослал', create, ...sends)
  await answered('Разослал')
  // The folder is one that the application has made, so neither program asks whether it may trust it.
  await until('both tasks', () => model.requests.filter(({ prompts }) => prompts.at(-1) === TASK).length === 2)
})
