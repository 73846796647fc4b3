import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { type RunningApplication, until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, workspace } from './support/terminal.ts'

const journey = createJourney({ screen: false })

beforeEach(async () => {
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState(workspace('w', journey.place.home, [])))
  await journey.start()
  await journey.application.page.locator('.workspace-view').waitFor()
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
  await journey.application.page.evaluate(() => globalThis.yelto.popoutWorkspace?.('w'))
  const other = await journey.application.pageWith('popout=')
  await other.waitForFunction(() => 'yelto' in globalThis)
  const told = await other.evaluateHandle(() => {
    const sizes: number[] = []
    globalThis.yelto.onSettingsChanged?.((settings) => sizes.push(settings.fontSize))
    return sizes
  })
  await fontSize(journey.application.page).fill('5000')
  await journey.application.page.keyboard.press('Enter')
  await expect.poll(() => fontSize(journey.application.page).inputValue()).toBe('32')
  await until('the file', () => stored().fontSize === 32)
  await until('the other window', () => told.evaluate((sizes) => sizes.at(-1) === 32))
})

test('what could not be saved is told, and one click saves it', async () => {
  const { page } = journey.application
  await openTerminalSettings(journey.application)
  // Nobody can move a file over a folder, not even root.
  rmSync(file())
  mkdirSync(join(file(), 'in the way'), { recursive: true })
  await fontSize(page).fill('20')
  await page.keyboard.press('Enter')
  const notice = page.getByRole('alert')
  await notice.waitFor()
  expect(await notice.textContent()).toContain('Настройки не сохранены. ')
  rmSync(file(), { recursive: true })
  await page.getByRole('button', { name: 'Повторить сохранение' }).click()
  await notice.waitFor({ state: 'detached' })
  expect(stored().fontSize).toBe(20)
})
