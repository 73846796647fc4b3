import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { removeFolder } from '../remove-folder.ts'
import { createAgentUser, statusOf } from './support/agents.ts'
import { until } from './support/application.ts'
import { savedState, screenOf, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

const SETTINGS = '.config/YeltoCode/settings.json'
const STATE = '.config/YeltoCode/state.json'

const user = createAgentUser()

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const reaches = (page: Page, paneId: string, status: string) =>
  until(`${paneId} ${status}`, async () => (await statusOf(page, paneId)) === status)
const isActive = (page: Page, paneId: string) => page.locator(`.pane-frame.active[data-pane-id="${paneId}"]`).waitFor()
const claudePane = (id: string) => ({ id, agent: 'claude', title: id, agentSessionId: randomUUID() })

test('the dashboard leads to who waits, the return screen yields to any key, and a cut turn is offered', async () => {
  const shells = ['s1', 's2', 's3', 's4', 's5', 's6'].map(shellPane)
  user.write(SETTINGS, { ...user.read(SETTINGS), startOnDashboard: true, ptyDaemon: false })
  user.write(STATE, savedState(workspace('p', user.agents.project, [...['P1', 'P2', 'P3'].map(claudePane), ...shells])))
  let page = await user.start()
  const card = page.getByRole('article', { name: 'p', exact: true })
  await card.getByText('9 панелей').waitFor()
  expect(await card.locator('.pane-mark').count()).toBe(8)
  await card.getByText('+1').click()

  for (const [paneId, prompt, status] of [
    ['P1', 'спроси ls', 'waiting'],
    ['P2', 'спроси pwd', 'waiting'],
    ['P3', 'думай 600', 'working'],
  ] as const) {
    await screenShows(page, paneId, /[❯>]/)
    await user.call('POST', '/panes/submit', { paneId, text: prompt, waitReady: true })
    await reaches(page, paneId, status)
  }
  await page.keyboard.press('Control+Alt+H')
  const rows = page.getByRole('region', { name: 'Активность агентов' }).getByRole('button')
  await expect
    .poll(() => rows.allTextContents(), { timeout: 30_000 })
    .toEqual([/^P2.*Ответить →$/, /^P1.*Ответить →$/, /^P3.*К панели →$/].map((row) => expect.stringMatching(row)))

  await card.getByRole('button', { name: 'Удалить воркспейс' }).click()
  await page
    .getByText('Удалить воркспейс «p»? Все его терминалы закроются, а процессы (агенты) будут остановлены.')
    .waitFor()
  await button(page, 'Отмена').click()
  await card.waitFor()
  for (const { pid } of user.sessions('claude')) process.kill(pid, 0)

  for (const paneId of ['P1', 'P2']) {
    await page.keyboard.press('Control+Alt+A')
    await isActive(page, paneId)
    await page.evaluate((id) => yelto.ptyInput(id, '\r'), paneId)
    await page.locator('.pane-frame.active').getByText('ждёт вас').waitFor({ state: 'detached' })
    await reaches(page, paneId, 'idle')
  }
  await page.keyboard.press('Control+Alt+A')
  await page.getByRole('dialog').waitFor()
  await page.keyboard.press('Escape')

  const screen = page.getByRole('dialog', { name: 'Экран возвращения' })
  await screenShows(page, 's1', /[$#]$/)
  await typeLine(page, 's1', 'echo =$((6*7)); cat -v')
  await screenShows(page, 's1', '=42')
  for (const key of ['Control+Alt+I', 'Escape', 'x']) {
    await page.keyboard.press('Control+Alt+I')
    await screen.getByText('1 работает · 2 закончили раньше').waitFor()
    await page.keyboard.press(key)
    await screen.waitFor({ state: 'detached' })
  }
  await screenShows(page, 's1', /x$/)
  expect(await screenOf(page, 's1')).not.toContain('^[')

  await user.quit()
  page = await user.start()
  await page.getByText('Когда приложение закрылось, агенты работали в 1 панели').waitFor()
  await button(page, 'Продолжить').click()
  await screenShows(page, 'P3', 'Продолжай')
})

test('no note is lost to a conflict, a name, a failed write or a closing window', async () => {
  const folder = join(user.agents.project, '.yeltomemory')
  const file = (name: string) => join(folder, `${name}.md`)
  const holds = (name: string, text: string) =>
    until(`"${text}" in ${name}`, () => existsSync(file(name)) && readFileSync(file(name), 'utf8') === text)
  mkdirSync(folder)
  writeFileSync(file('План'), 'начало')
  user.write(STATE, savedState(workspace('w1', user.agents.project, [shellPane('s1')])))
  const page = await user.start()
  const drawer = page.getByRole('complementary', { name: 'Боковой ящик' })
  const editor = drawer.getByLabel('Текст заметки')
  const openPlan = async () => {
    await page.keyboard.press('Control+Alt+M')
    await button(page, 'План').click()
  }

  await screenShows(page, 's1', /[$#]$/)
  const paneWidth = () => page.locator('[data-pane-id="s1"]').evaluate((pane) => pane.clientWidth)
  const width = await paneWidth()
  for (const [round, rescued] of ['План (моя правка)', 'План (моя правка 2)'].entries()) {
    await openPlan()
    await editor.fill(`наша ${round}`)
    writeFileSync(file('План'), `агента ${round}`)
    await page.keyboard.press('Control+S')
    await page.getByText('Заметку «План» изменили снаружи').waitFor()
    await button(page, 'Отмена').click()
    expect(await paneWidth()).toBe(width)
    await drawer.getByRole('button', { name: 'Закрыть' }).click()
    await holds(rescued, `наша ${round}`)
    await holds('План', `агента ${round}`)
  }
  await holds('План (моя правка)', 'наша 0')

  for (const name of ['план.md', 'План.']) {
    await page.keyboard.press('Control+Alt+M')
    await button(page, 'Заметка').click()
    await page.getByPlaceholder('Имя заметки').fill(name)
    await page.keyboard.press('Enter')
    await expect.poll(() => editor.inputValue()).toBe('агента 1')
    await page.keyboard.press('Control+Alt+M')
  }
  expect(readdirSync(folder)).toHaveLength(3)
  // With the drawer gone, the terminal has the keyboard again.
  await page.keyboard.type('дальше')
  await screenShows(page, 's1', 'дальше')

  await openPlan()
  await editor.fill('вопреки сбою')
  removeFolder(folder)
  writeFileSync(folder, 'a file in the place of the folder')
  await page.keyboard.press('Control+S')
  await button(page, 'Сохранить поверх').click()
  await page
    .getByRole('alertdialog', { name: /Не удалось сохранить заметку «План»/ })
    .getByRole('button')
    // A click would come too soon: the button has just appeared under the pointer.
    .press('Enter')
  await page.keyboard.press('Control+Alt+M')
  await drawer.waitFor({ state: 'detached' })
  // Answered after the save on leaving has failed.
  await page.evaluate((root) => yelto.memoryList(root), user.agents.project)
  rmSync(folder)
  mkdirSync(folder)
  writeFileSync(file('План'), 'агента 1')
  await openPlan()
  await button(page, 'Восстановить').click()
  await expect.poll(() => editor.inputValue()).toBe('вопреки сбою')

  await page.keyboard.press('Control+Shift+R')
  await holds('План', 'вопреки сбою')
})

test('achievements unlock from the first start on and outlive a quit; the usage card is downloaded', async () => {
  user.write('.config/YeltoCode/stats.json', {})
  const usage = { input_tokens: 1200, output_tokens: 34 }
  user.write('.claude/projects/-home-shop/s.jsonl', { message: { usage } })
  let page = await user.start()
  const stats = () => page.evaluate(async () => (await yelto.statsGet())!)
  await until('the first achievement', async () => (await stats()).achievements[0]?.unlocked)
  const typeOn = (days: number[]) =>
    page.evaluate((later) => {
      for (const day of later) {
        const ts = new Date(2040, 4, day, 12).getTime()
        yelto.statsRecord('typed', { chars: 1, enters: 0, ts })
      }
    }, days)

  // A toast does not stay: the wait for it begins before it comes.
  const toast = page.getByRole('status').filter({ hasText: 'Рабочая неделя' })
  await Promise.all([toast.getByText('🏆 Достижение · Серебро').waitFor(), typeOn([1, 2, 3, 4, 5, 6, 7])])
  await page.getByRole('button', { name: 'Аккаунт' }).click()
  await page.getByRole('menuitem', { name: 'Достижения' }).click()
  await page.getByRole('radio', { name: 'Открытые' }).click()
  await page.getByRole('dialog').getByText('Здравствуй, дивный мир').waitFor()
  await page.keyboard.press('Escape')

  await page.keyboard.press('Control+Alt+U')
  await page.getByRole('region', { name: 'Всего' }).getByText('claude 1,2k').waitFor()
  await button(page, 'PNG').click()
  await page.getByText('Сохранено: yeltocode-usage.png').waitFor()
  const drawn = await sharp(user.path('Downloads/yeltocode-usage.png')).metadata()
  expect(drawn).toMatchObject({ format: 'png', width: 1200, height: 630 })

  await typeOn([8])
  expect((await stats()).display.current_streak).toBe(8)
  await user.quit()
  page = await user.start()
  // Not the streak: a start after midnight would add to it.
  expect((await stats()).display.typed_chars).toBe(8)
})
