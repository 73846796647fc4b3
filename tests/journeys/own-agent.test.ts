import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { AgentRun } from '../agents/home.ts'
import { removeFolder } from '../remove-folder.ts'
import { createAgentUser, isRunning } from './support/agents.ts'
import { until } from './support/application.ts'
import { savedState, shellPane, workspace } from './support/terminal.ts'

const user = createAgentUser()
const CHATS = '.yeltocode/global-agent/chats'

const typed = (run: AgentRun | undefined) => run?.input().map(({ data }) => data) ?? []
const brains = () => user.sessions('claude').filter(({ args }) => args.includes('-p'))
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** In a prompt: the agent program answers with what the file says, as soon as it is there. */
const answersBy = (file: string) => `; файл ${user.path(file)};`

function answers(file: string, answer: unknown): string {
  user.write(file, answer)
  return answersBy(file)
}

test('a task typed below the terminals goes into a new one, and its answer comes back', async () => {
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', user.agents.project, [shellPane('s')])))
  const page = await user.start()
  await button(page, 'Действия воркспейса').click()
  await page.getByRole('menuitemcheckbox', { name: 'Строка YeltoAgent' }).click()
  const box = page.getByRole('region', { name: 'Задача YeltoAgent' })
  // The brain hears the task again, beside its answer.
  const text = `ответь 42${answers('second', { reply: 'Их 42', send: [] })}`
  const send = [{ pane: 'new', agent: 'claude', title: 'Строки', text }]
  await box.getByRole('textbox').fill(`посчитай строки${answers('first', { reply: 'Отдаю', send })}`)
  // Later it also tells how much is new.
  await button(page, 'Лента').click()
  await box.getByRole('textbox').press('Enter')
  const log = page.getByRole('log', { name: 'Лента YeltoAgent воркспейса' })
  const kinds = () =>
    log.locator('li').evaluateAll((items) => items.map((item) => (item as HTMLElement).dataset.kind).join(' '))
  await until('the last reply', async () => (await kinds()) === 'user reply route result reply')

  const [brain] = brains()
  const [first, second] = typed(brain).map((line) => JSON.parse(line).message.content)
  expect(first).toMatch(/^ЗАПРОС ЧЕЛОВЕКА:\nпосчитай строки;[^\n]*\n\nТЕРМИНАЛЫ ВОРКСПЕЙСА «w1»:\n/)
  expect(second).toMatch(/^ОТВЕТ ТЕРМИНАЛА id: \S+ «Строки» на задачу «ответь 42;[^\n]*»:\n42\n/)
  expect(await user.quit()).toBe(0)
  await until('the end of its programs', () => !brains().some(isRunning))
  expect(JSON.stringify(user.read('.yeltocode/yelt-agent/workspaces.json'))).toContain('Их 42')
})

test('the general agent makes a project, hands over the task and tells of the result', async () => {
  const settings = user.read('.config/YeltoCode/settings.json')
  const root = user.path('projects')
  mkdirSync(root)
  user.write('.config/YeltoCode/settings.json', { ...settings, yeltWorkspacesRoot: root })
  const page = await user.start()
  await button(page, 'Общий YeltoAgent').click()
  const send = [{ workspaceId: 'new', name: 'Сайт', root: '', text: `сделай сайт${answersBy('inner')}` }]
  const input = page.getByRole('textbox', { name: 'Сообщение общему YeltoAgent' })
  await input.fill(`нужен сайт${answers('outer', { reply: 'Завожу проект', send })}`)
  await input.press('Enter')
  const tasks = page.getByRole('group', { name: 'Задачи воркспейсам' })
  await tasks.waitFor()
  user.write('outer', { reply: 'Всё сделано', send: [] })
  // Only now: with the result the general agent is asked again at once.
  user.write('inner', { reply: 'Сайт готов', send: [] })
  await tasks.getByText('Готово', { exact: true }).first().waitFor()
  await page.getByText('Всё сделано').waitFor()
  expect(existsSync(`${root}/сайт`)).toBe(true)
  expect(await button(page, 'Общий YeltoAgent').getAttribute('aria-current')).toBe('page')
  const [turn] = brains()
  expect(turn?.args).toEqual(
    expect.arrayContaining(['--system-prompt-file', '--safe-mode', '--no-session-persistence']),
  )
  await until('the end of the turns', () => readdirSync(user.path('.yeltocode/global-agent/brain')).length === 0)
})

test('a task whose program asks about its folder says where to answer, and arrives then', async () => {
  user.write('.claude.json', { projects: { [user.agents.project]: { hasTrustDialogAccepted: false } } })
  const page = await user.start()
  await button(page, 'Общий YeltoAgent').click()
  const text = `ответь 42${answers('last', { reply: 'Их 42', send: [] })}`
  const inner = answers('inner', { reply: 'Отдаю', send: [{ pane: 'new', agent: 'claude', title: 'Строки', text }] })
  const input = page.getByRole('textbox', { name: 'Сообщение общему YeltoAgent' })
  const send = [{ workspaceId: 'w1', text: `посчитай строки${inner}` }]
  await input.fill(`посчитай${answers('outer', { reply: 'Отдаю воркспейсу', send })}`)
  await input.press('Enter')
  await page.getByText('Отдаю воркспейсу').waitFor()
  user.write('outer', { reply: 'Всего 42', send: [] })
  await button(page, '«Строки» ждёт вашего ответа ↗').click()
  await page.getByText('ждёт вас', { exact: true }).waitFor()
  await until('the keyboard', () => page.evaluate(() => !!document.activeElement?.closest('.xterm')))
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await button(page, 'Общий YeltoAgent').click()
  await page.getByText('Всего 42').waitFor()
  await page.getByText('ждёт вашего ответа').waitFor({ state: 'detached' })
})

test('a crash and a failed save are told, and lose nothing', async () => {
  const page = await user.start()
  await button(page, 'Общий YeltoAgent').click()
  const input = (at: Page) => at.getByRole('textbox', { name: 'Сообщение общему YeltoAgent' })
  const send = [{ workspaceId: 'w1', text: 'думай 1000; думай 1000;' }]
  await input(page).fill(`поработай${answers('outer', { reply: 'Отдаю', send })}`)
  await input(page).press('Enter')
  await page.getByText('Агент работает').waitFor()
  await user.crash()

  const next = await user.start()
  await button(next, 'Общий YeltoAgent').click()
  await next.getByText('Прервано', { exact: true }).waitFor()
  await next.getByText('Приложение было закрыто. Отправьте задачу повторно после проверки воркспейса.').waitFor()
  const [name] = readdirSync(user.path(CHATS)).filter((file) => file.endsWith('.json'))
  const chat = `${CHATS}/${name}`
  const messages = () => user.read(chat).messages
  const before = messages()
  rmSync(user.path(chat))
  mkdirSync(user.path(chat))
  await input(next).fill('ещё')
  await input(next).press('Enter')
  await next.getByText(/^Не удалось сохранить чаты: /).waitFor()
  expect(await input(next).inputValue()).toBe('ещё')
  removeFolder(user.path(chat))
  await button(next, 'Повторить сохранение').click()
  await next.getByText(/^Не удалось сохранить чаты: /).waitFor({ state: 'detached' })
  expect(messages()).toEqual(before)
})
