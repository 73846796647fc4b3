import { chmodSync, readdirSync, writeFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { createAgentUser } from './support/agents.ts'
import { reloadAtWork } from './support/application.ts'

const user = createAgentUser({ shared: true })
const SETTINGS = '.config/YeltoCode/settings.json'

let page: Page

beforeAll(async () => {
  user.write(SETTINGS, { ...user.read(SETTINGS), startOnDashboard: true })
  page = await user.start()
})

const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a folder without a repository gets its first commit, and then takes tasks', async () => {
  for (const file of ['.env', '.env.example', 'run.sh']) writeFileSync(`${user.agents.project}/${file}`, 'A=1\n')
  chmodSync(`${user.agents.project}/run.sh`, 0o755)
  await button('Новая задача').click()
  await button('Нет Git / работать без копии…').click()
  await button('Выбрать доступные (2)').click()
  expect(await page.getByLabel(/^\.env · /).isDisabled()).toBe(true)
  await page.getByLabel('run.sh · 4 байт').uncheck()
  await page.getByLabel('run.sh · 4 байт').check()
  await page.getByLabel('Имя автора').fill('Анна')
  await page.getByLabel('Email автора коммита').fill('anna@example.invalid')
  await page.getByLabel('Подтверждаю создание .git и коммит 2 выбранных файлов').check()
  await button('Создать начальный снимок').click()
  await button('Проверить настройки копии').click()
  await page.getByText(`Без профиля рабочей копии · ${user.git('rev-parse', 'main').slice(0, 8)}`).waitFor()
  expect(user.git('ls-tree', '--format=%(objectmode) %(path)', 'main').split('\n')).toEqual([
    '100644 .env.example',
    '100755 run.sh',
  ])
})

test('a task goes from the form over its check into the main branch', async () => {
  user.makeRepository()
  // It stands on the dashboard again.
  await reloadAtWork(page)
  await button('Новая задача').click()
  await page.getByLabel(/^В фоне/).uncheck()
  for (const [label, text] of [
    ['Название', 'Привет'],
    [
      'Что нужно сделать',
      'начни; выполни echo привет > hello.txt && git add -A && git commit -qm привет; ответь сделано',
    ],
    ['Команды проверки — по одной на строку', 'test -f hello.txt'],
  ] as const) {
    await page.getByRole('textbox', { name: label, exact: true }).fill(text)
  }
  await page.getByLabel('Движок', { exact: true }).selectOption('claude')
  await page.getByLabel(/^Подтверждаю команды/).check()
  await button('Создать задачу').click()

  const cardIn = (column: string) =>
    page.getByRole('region', { name: column, exact: true }).getByRole('article', { name: 'Привет' })
  await cardIn('Очередь').getByRole('button', { name: 'Запустить' }).click()
  const done = cardIn('Готово')
  await done.getByText('Принято · Агент').waitFor()
  await done.getByText('История и проверки').click()
  const events = done.locator('ol > li')
  await expect.poll(() => events.count()).toBe(12)
  expect((await events.allTextContents()).slice(-4)).toEqual([
    '#9 OK: test -f hello.txt',
    '#10 Все проверки точного кандидата прошли',
    '#11 Интеграция проверенного кандидата',
    '#12 Результат принят. Push и deploy не выполнялись.',
  ])
  await done.getByText('✓ test -f hello.txt').click()
  await done.getByText('Без вывода').waitFor()

  const branch = user.git('for-each-ref', '--format=%(refname:short)', 'refs/heads/yelto')
  expect(user.git('rev-list', '--parents', '-1', 'main').split(' ')[2]).toBe(user.git('rev-parse', branch))
  const id = branch.replace('yelto/task-', '').replaceAll('-', '')
  // The copy of the candidate goes after the task is done, and leaves its commit.
  await expect.poll(() => readdirSync(`${user.agents.project}-worktrees`)).toEqual([`t-${id.slice(0, 12)}`])
  expect(user.git('for-each-ref', '--format=%(objectname)', 'refs/yelto/retained-candidates')).toBe(
    user.git('rev-parse', 'main'),
  )

  await done.getByRole('button', { name: 'Чат и изменения' }).click()
  await page.getByText('сделано').first().waitFor()
  await page.getByText('Принято в ветку main.').waitFor()
  expect(await page.getByPlaceholder(/^Результат задачи уже принят/).isDisabled()).toBe(true)
  await page.locator('.changes-file', { hasText: 'hello.txt' }).click()
  await page.locator('.diff-line', { hasText: 'привет' }).waitFor()
})
