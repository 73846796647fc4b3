// The commands that the dock offers to a new user, with the real programs as the agent and in the terminals.
import { existsSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { until } from '../../journeys/support/application.ts'
import { allowTool, createRealUser } from './application.ts'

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

test('one sentence to the agent of all workspaces ends in a project, in a folder that the model has named', async () => {
  const { model, start } = await prepare()
  const root = user.path('Desktop/бот-погоды')
  const told: [sign: string, reply: string, send: object[]][] = [
    ['workspace-result', 'Бот готов', []],
    ['общий YeltoAgent', 'Завожу', [{ workspaceId: 'new', name: 'Бот погоды', root, text: 'Сделай бота' }]],
    ['ОТВЕТ ТЕРМИНАЛА id', 'Сделано', []],
    ['диспетчер одного', 'Отдаю', [{ pane: 'new', agent: 'claude', text: `запиши ${root}/bot.py` }]],
  ]
  model.script.say = (body) => {
    const [, reply, send] = told.find(([sign]) => body.includes(sign)) ?? []
    return reply && JSON.stringify({ reply, send })
  }
  const page = await start()
  await page.getByRole('button', { name: 'Общий YeltoAgent', exact: true }).click()
  await page.getByRole('textbox', { name: 'Сообщение общему YeltoAgent' }).fill('Создай новый проект: бот погоды')
  await page.keyboard.press('Enter')
  // The program asks whether it may write, in a terminal that this user has never seen.
  await page.getByRole('button', { name: '«Claude» ждёт вашего ответа' }).click(PATIENCE)
  const [pane] = (await page.evaluate(() => yelto.agentStatuses())) as { paneId: string }[]
  await allowTool(page, pane!.paneId)
  await page.getByRole('button', { name: 'Общий YeltoAgent', exact: true }).click()
  await page.getByText('Бот готов', { exact: true }).waitFor(PATIENCE)
  expect(existsSync(`${root}/bot.py`)).toBe(true)
})
