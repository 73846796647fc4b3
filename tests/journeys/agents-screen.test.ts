import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { reloadAtWork, until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { SETTLED } from './support/terminal.ts'

const DRAFT = { name: 'Марфа', brief: 'Проверяй релизы.', face: { shape: 'hex', color: '#2ec4a6', eyes: 'wink' } }

const journey = createJourney({ shared: true })
let page: Page

beforeAll(async () => {
  journey.place.write('app/settings.json', { ...SETTLED, uiMode: 'agent' })
  ;({ page } = await journey.start({ env: journey.agents.env }))
})

const button = (name: string) => page.getByRole('main').getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
const section = (name: string) => page.getByRole('radio', { name })
const status = (text: string) => page.getByRole('status').getByText(text, { exact: true })
const talk = () => page.getByRole('region', { name: 'Беседа' })
const team = () => page.getByRole('navigation', { name: 'Команда' })
const turnEnded = () =>
  talk()
    .getByText(/ токенов · /)
    .waitFor()

const storedAgent = () => page.evaluate(async () => (await yelto.agentsList())?.[0])

test('an agent from one sentence, by the keyboard alone', async () => {
  await page.getByRole('button', { name: /^Новый агент/ }).press('Enter')
  // At the start of the application the screen may still be on its way.
  await field('Описание агента').and(page.locator(':focus')).waitFor()
  await page.keyboard.insertText(`ответь Вот карточка: ${JSON.stringify(DRAFT)}`)
  await page.keyboard.press('Enter')
  await until('the draft', async () => (await field('Имя').inputValue()) === DRAFT.name)
  expect(await field('Бриф').inputValue()).toBe(DRAFT.brief)
  await button('Создать агента').press('Enter')
  await page.getByText('Над чем поработаем?').waitFor()
  expect(await storedAgent()).toMatchObject({ ...DRAFT, engine: 'claude', access: 'edits' })
})

test('the first message makes a chat with the options chosen before', async () => {
  await button('Права: авто-правки').click()
  await page.getByRole('menuitemradio', { name: /^спрашивать/ }).click()
  await field('Сообщение').fill('ответь Привет')
  await field('Сообщение').press('Enter')
  await turnEnded()
  const { args, cwd } = journey.agents.runs('claude').at(-1)!
  expect(args.join(' ')).toContain('--permission-mode default')
  expect(cwd).toBe((await storedAgent())?.home)
  await expect.poll(() => page.getByRole('navigation', { name: 'Чаты' }).getByText('ответь Привет').count()).toBe(1)
})

test('its card, a note and a skill are changed where it lives', async () => {
  const { home = '' } = (await storedAgent()) ?? {}
  await page.getByRole('button', { name: 'Настройки, память и скиллы' }).click()
  await page.getByRole('combobox', { name: 'Модель' }).selectOption('opus')
  await button('Сохранить').click()
  await status('Сохранено').waitFor()
  expect((await storedAgent())?.model).toBe('opus')
  await page.getByRole('combobox', { name: 'Модель' }).selectOption('')
  await button('Сохранить').click()
  await until('an agent without a model', async () => !('model' in ((await storedAgent()) ?? {})))

  await section('Память').click()
  await button('Добавить заметку').click()
  await page.keyboard.insertText('план.md')
  await page.keyboard.press('Enter')
  await field('план').fill('Релиз в четверг')
  await button('Сохранить').click()
  const note = join(home, 'memory/план.md')
  await until('the note', () => existsSync(note) && readFileSync(note, 'utf8') === 'Релиз в четверг')

  await section('Скиллы').click()
  await button('Новый скилл').click()
  await page.keyboard.insertText('Release check!')
  await page.keyboard.press('Enter')
  await until('the skill', async () => (await field('release-check/SKILL.md').inputValue()).includes('1. Первый шаг.'))
  expect(existsSync(join(home, 'skills/release-check/SKILL.md'))).toBe(true)
  await expect.poll(() => section('Скиллы').textContent()).toBe('Скиллы1')
})

test('a routine that is run now answers in a chat of its own', async () => {
  await section('Рутины').click()
  await button('Новая рутина').click()
  await page.keyboard.insertText(`Прогон${' всех тестов'.repeat(9)}`)
  await field('Инструкция').fill('ответь Тесты зелёные')
  await section('cron').click()
  await field('Выражение').fill('*/2 * * * *')
  await button('Сохранить').click()
  await page.getByRole('alert').getByText('запуски чаще раза в 5 минут не нужны').waitFor()
  await field('Выражение').fill('0 9 * * 1-5')
  await button('Сохранить').click()
  const list = page.getByRole('region', { name: 'Рутины' })
  await list.getByText(/^следующий/).waitFor()
  expect(await list.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0)
  await button('Сейчас').click()
  await talk().getByText('Тесты зелёные', { exact: true }).waitFor()
  await turnEnded()
  await page.getByRole('button', { name: 'Настройки, память и скиллы' }).click()
  await section('Рутины').click()
  await page.getByText(/готово сейчас/).waitFor()
})

test('after a reload the agent and its chat are there; deleted, it leaves the empty team', async () => {
  await page.getByRole('button', { name: 'Задачи и управление приложением' }).click()
  await page.getByRole('heading', { name: 'YeltoAgent', exact: true }).waitFor()
  await reloadAtWork(page)
  await team().getByText('Марфа').click()
  await talk().getByText('Тесты зелёные', { exact: true }).waitFor()
  const { home = '' } = (await storedAgent()) ?? {}
  await team().getByText('Марфа').click({ button: 'right' })
  await page.getByRole('menu').waitFor()
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await page.getByText(/^Точно удалить\?/).waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('Соберите команду').waitFor()
  await until('an empty home', () => !existsSync(home))
})
