import { expect, test } from 'vitest'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, screenShows, shellPane, workspace } from './support/terminal.ts'

const journey = createJourney()

test('after a press on a bar, the next keys reach the active terminal', async () => {
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write(
    'app/state.json',
    savedState(workspace('w1', journey.place.home, [shellPane('t1'), shellPane('t2')])),
  )
  const { page } = await journey.start()
  const typedInto = async (paneId: string, word: string) => {
    await page.keyboard.type(word)
    await screenShows(page, paneId, word)
  }
  for (const id of ['t1', 't2']) await screenShows(page, id, /[$#]$/)

  const focused = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))
  const head = (id: string) => page.locator(`.pane-frame[data-pane-id="${id}"] .pane-head`)
  await head('t1').click({ position: { x: 150, y: 10 } })
  await typedInto('t1', 'one')
  await head('t2').click({ position: { x: 150, y: 10 } })
  await typedInto('t2', 'two')

  await page.getByRole('button', { name: 'Скрыть сайдбар' }).click()
  await typedInto('t2', 'three')

  await head('t2').getByText('Терминал').dblclick()
  await page.keyboard.type('Сборка')
  await page.keyboard.press('Enter')
  await typedInto('t2', 'four')
  expect(await head('t2').textContent()).toContain('Сборка')

  // From the keyboard, the button keeps the focus: the next press may be another one on it.
  const sidebar = page.getByRole('button', { name: 'Показать сайдбар' })
  await sidebar.focus()
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Скрыть сайдбар' }).waitFor()
  await page.waitForTimeout(200)
  expect(await focused()).toBe('Скрыть сайдбар')

  // Out of the terminal to the pane's menu and back, without a mouse.
  await page.locator('[data-pane-id="t2"] .xterm-helper-textarea').focus()
  await page.keyboard.press('Control+F6')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.getByRole('menu').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('menu').waitFor({ state: 'detached' })
  await expect.poll(focused).toBe('Действия панели')
  await page.keyboard.press('Escape')
  await typedInto('t2', 'five')
})
