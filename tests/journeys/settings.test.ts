import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { removeFolder } from '../remove-folder.ts'
import { type RunningApplication, until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, workspace } from './support/terminal.ts'

const journey = createJourney({ screen: false, shared: true })

beforeAll(async () => {
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState(workspace('w', journey.place.home, [])))
  await journey.start({ env: journey.agents.env })
  await journey.application.page.locator('.workspace-view').waitFor()
})
beforeEach(async () => {
  const { page } = journey.application
  // Each test opens them by itself.
  if (await page.locator('.settings').isVisible()) await page.keyboard.press('Escape')
  await page.locator('.settings').waitFor({ state: 'detached' })
})

const file = () => join(journey.place.data, 'app/settings.json')
const stored = () => JSON.parse(readFileSync(file(), 'utf8'))
const fontSize = (page: Page) => page.getByRole('spinbutton', { name: 'Размер шрифта' })

/** The physical key K on a Russian layout. */
const pressRussianCtrlK = (page: Page) =>
  page.evaluate(() => {
    const press = { code: 'KeyK', key: 'л', ctrlKey: true, bubbles: true, cancelable: true }
    document.body.dispatchEvent(new KeyboardEvent('keydown', press))
  })

async function openTerminalSettings({ page }: RunningApplication) {
  await pressRussianCtrlK(page)
  await page.getByRole('dialog').waitFor()
  await page.keyboard.type('настройки')
  await page.keyboard.press('Enter')
  await page.getByRole('searchbox').fill('шрифт')
  await page.keyboard.press('Enter')
  await fontSize(page).waitFor()
}

test('a change made by keyboard alone is on disk and in every window', async () => {
  await openTerminalSettings(journey.application)
  await journey.application.page.evaluate(() => globalThis.yelto.popoutWorkspace('w'))
  const other = await journey.application.pageWith('popout=')
  await other.waitForFunction(() => 'yelto' in globalThis)
  const told = await other.evaluateHandle(() => {
    const sizes: number[] = []
    globalThis.yelto.onSettingsChanged((settings) => sizes.push(settings.fontSize))
    return sizes
  })
  await fontSize(journey.application.page).fill('5000')
  await journey.application.page.keyboard.press('Enter')
  await expect.poll(() => fontSize(journey.application.page).inputValue()).toBe('32')
  await until('the file', () => stored().fontSize === 32)
  await until('the other window', () => told.evaluate((sizes) => sizes.at(-1) === 32))
  await journey.application.page.evaluate(() => globalThis.yelto.dockWorkspace('w'))
})

test('what could not be saved is told, and one click saves it', async () => {
  const { page } = journey.application
  await openTerminalSettings(journey.application)
  // Not even root can move a file over a folder.
  rmSync(file())
  mkdirSync(join(file(), 'in the way'), { recursive: true })
  await fontSize(page).fill('20')
  await page.keyboard.press('Enter')
  const notice = page.getByRole('alert')
  await notice.waitFor()
  expect(await notice.textContent()).toContain('Настройки не сохранены. ')
  removeFolder(file())
  await page.getByRole('button', { name: 'Повторить сохранение' }).click()
  await notice.waitFor({ state: 'detached' })
  expect(stored().fontSize).toBe(20)
})

const sections = (page: Page) => page.getByRole('navigation', { name: 'Разделы настроек' }).getByRole('button')

async function openSection({ page }: RunningApplication, name: string) {
  if (!(await page.getByRole('searchbox').isVisible())) await page.keyboard.press('Control+Comma')
  await page.getByRole('searchbox').fill('')
  await sections(page).getByText(name, { exact: true }).click()
  await page.getByRole('heading', { name, level: 1, exact: true }).waitFor()
}

test('every section has its page, the search forgives endings, and Escape saves what was just chosen', async () => {
  const { page } = journey.application
  await openSection(journey.application, 'Аккаунт')
  const names = await sections(page).allTextContents()
  expect(names).toHaveLength(16)
  for (const name of names) {
    await openSection(journey.application, name)
    await page.locator('.settings-page .ui-group').first().waitFor()
    expect(await page.getByText('Настройки дали сбой').count()).toBe(0)
  }

  for (const [query, found] of [
    ['ТЁМА', ['Персонализация']],
    ['прок', ['Терминал', 'Прокси и аккаунты']],
    ['shell тема', []],
  ] as const) {
    await page.getByRole('searchbox').fill(query)
    expect(await sections(page).allTextContents()).toEqual(found)
  }
  await page.getByText('Ничего не найдено').waitFor()

  await openSection(journey.application, 'Персонализация')
  const themes = page.getByRole('combobox', { name: 'Цветовая схема' })
  await themes.focus()
  await themes.selectOption({ label: 'Nord' })
  await page.keyboard.press('Escape')
  await page.locator('.settings').waitFor({ state: 'detached' })
  expect(stored().themeId).toBe('nord')
})

test('a combination of two actions names the other, and runs the first', async () => {
  const { page } = journey.application
  const field = (combo: string) => page.getByRole('button', { name: `Новый Codex: ${combo}`, exact: true })
  const row = (label: string) => page.locator('.hotkey-row', { hasText: label }).first()
  const clash = (label: string) => `Та же комбинация у «${label}» — сработает только одно действие.`
  await openSection(journey.application, 'Хоткеи')
  await field('Ctrl+Alt+X').click()
  await page.keyboard.press('Control+Alt+KeyC')
  await row('Панель с codex').getByText(clash('Новый Claude')).waitFor()
  await row('Панель с claude').getByText(clash('Новый Codex')).waitFor()
  await until('the file', () => stored().hotkeys?.['new-codex'] === 'Ctrl+Alt+C')
  await page.keyboard.press('Escape')
  await page.locator('.settings').waitFor({ state: 'detached' })
  await page.keyboard.press('Control+Alt+KeyC')
  await page.getByRole('region', { name: 'Claude', exact: true }).waitFor()

  await openSection(journey.application, 'Хоткеи')
  await field('Ctrl+Alt+C').click()
  // Shift+F5 would else load the page anew.
  await page.keyboard.press('Shift+F5')
  await row('Панель с codex').getByText('Без Ctrl/Alt комбинация будет мешать вводу в терминал.').waitFor()
  await field('Shift+F5').click()
  await page.keyboard.press('Backspace')
  await field('не назначено').waitFor()
  await until('the file', () => stored().hotkeys['new-codex'] === '')
})

test('one value of the file of Claude Code changes, and a broken file stays as it is', async () => {
  const { page } = journey.application
  const path = join(journey.agents.home, '.claude/settings.json')
  const original = '\ufeff{"model":"opus[1m]","permissions":{"allow":["x"],"defaultMode":"plan"},"env":{"K":"v"}}'
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, original, { mode: 0o600 })
  const mode = page.getByRole('combobox', { name: 'Режим разрешений' })
  await openSection(journey.application, 'Агенты')
  await mode.selectOption({ label: '(не задано)' })
  await until('the file', () => !readFileSync(path, 'utf8').includes('plan'))
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({
    model: 'opus[1m]',
    permissions: { allow: ['x'] },
    env: { K: 'v' },
  })
  expect(statSync(path).mode & 0o777).toBe(0o600)
  expect(readFileSync(`${path}.yelto-bak`, 'utf8')).toBe(original)

  writeFileSync(path, '{')
  await openSection(journey.application, 'О программе')
  await openSection(journey.application, 'Агенты')
  await page.getByText(`Не удалось прочитать конфиг Claude: в ${path} ошибка JSON (`).waitFor()
  expect([await mode.count(), readFileSync(path, 'utf8')]).toEqual([0, '{'])
})
