import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

const journey = createJourney({ shared: true })
let page: Page

beforeAll(async () => {
  const { project } = journey.agents
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write(
    'app/state.json',
    savedState(
      workspace('bars', project, ['t1', 't2'].map(shellPane)),
      workspace('menus', project, ['m1', 'm2', 'm3'].map(shellPane)),
      workspace('keys', project, [shellPane('k1')]),
      workspace('palette', project, []),
    ),
  )
  ;({ page } = await journey.start({ env: journey.agents.env }))
})

/** Each test has a workspace of its own, and finds the window as it was at first. */
async function open(name: string, ...panes: string[]) {
  await page.getByLabel('Режим окна').getByText('Code').click()
  await page.locator('.sidebar .ws-row', { hasText: name }).click()
  for (const id of panes) await screenShows(page, id, /[$#]$/)
}

/** Opens and closes the menu of the active pane without a mouse. */
async function visitMenu() {
  await page.keyboard.press('Control+F6')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.getByRole('menu').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('menu').waitFor({ state: 'detached' })
}

test('after a press on a bar, the next keys reach the active terminal', async () => {
  await open('bars', 't1', 't2')
  const typedInto = async (paneId: string, word: string) => {
    await page.keyboard.type(word)
    await screenShows(page, paneId, word)
  }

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
  await visitMenu()
  await expect.poll(focused).toBe('Действия панели')
  await page.keyboard.press('Escape')
  await typedInto('t2', 'five')
})

test('what the user opened gives the keyboard to the pane that it was about', async () => {
  await open('menus', 'm1', 'm2', 'm3')
  const frame = (id: string) => page.locator(`.pane-frame[data-pane-id="${id}"]`)
  const typedInto = async (paneId: string, word: string) => {
    await page.keyboard.type(word)
    await screenShows(page, paneId, word)
  }
  const openMenu = async (id: string) => {
    await frame(id).hover()
    await frame(id).getByRole('button', { name: 'Действия панели' }).click()
    await page.getByRole('menu').waitFor()
  }
  await frame('m1').locator('.xterm').click()

  await openMenu('m2')
  await page.keyboard.press('Escape')
  await page.getByRole('menu').waitFor({ state: 'detached' })
  await typedInto('m2', 'first word')

  await openMenu('m1')
  await page.getByRole('menuitem', { name: 'Переименовать' }).click()
  await page.keyboard.type('Сборка')
  await page.keyboard.press('Enter')
  await typedInto('m1', 'second word')

  // By keys the focus stays on the button, but a letter is no press of it.
  await visitMenu()
  await typedInto('m1', 'third')

  // Also the menu of another pane than the active one, and the one of its second button.
  await page.keyboard.press('Control+F6')
  await page.keyboard.press('Tab')
  await frame('m2').getByRole('button', { name: 'Действия панели' }).focus()
  await page.keyboard.press('Enter')
  await page.getByRole('menu').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('menu').waitFor({ state: 'detached' })
  await typedInto('m2', 'by keys')
  await frame('m1').getByRole('button', { name: 'Новая панель' }).click()
  await page.getByRole('menu').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('menu').waitFor({ state: 'detached' })
  await typedInto('m1', 'beside')

  for (const combination of ['Control+Alt+KeyM', 'Control+Alt+KeyU']) {
    await page.keyboard.press(combination)
    await page.locator('[data-side-drawer]').waitFor()
    await page.keyboard.press('Escape')
    await page.locator('[data-side-drawer]').waitFor({ state: 'detached' })
  }
  await typedInto('m1', 'fourth')

  // The search of the sessions has the keyboard as soon as they are open.
  await page.keyboard.press('Control+Alt+KeyS')
  await page.locator('[data-side-drawer] input:focus').waitFor()
  await page.keyboard.press('Control+Alt+ArrowRight')
  await typedInto('m2', 'beside the search')
  await page.keyboard.press('Control+Alt+KeyS')
  await page.locator('[data-side-drawer]').waitFor({ state: 'detached' })

  // The pane that took the place, not the first one.
  await frame('m3').locator('.xterm').click()
  await page.keyboard.press('Control+Alt+KeyW')
  await frame('m3').waitFor({ state: 'detached' })
  await typedInto('m2', 'fifth')

  // A chat has the place of the panes.
  await page.getByLabel('Режим окна').getByText('Chat').click()
  await page.getByRole('button', { name: 'Тред без папки' }).click()
  const field = page.getByRole('textbox', { name: 'Сообщение' })
  await field.waitFor()
  for (const name of ['Уведомления', /^Движок беседы/]) {
    await page.getByRole('button', { name }).first().click()
    await page.locator('.ui-popover').waitFor()
    await page.keyboard.press('Escape')
    await page.locator('.ui-popover').waitFor({ state: 'detached' })
    await page.keyboard.type('слово')
  }
  expect(await field.inputValue()).toBe('словослово')
})

/** Holds Ctrl+Alt and the key that types "с" on a Russian layout. */
async function holdCtrlAltC() {
  const keys = await page.context().newCDPSession(page)
  const key = { key: 'с', code: 'KeyC', windowsVirtualKeyCode: 67, modifiers: 3 }
  for (let press = 0; press < 5; press++) {
    await keys.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', autoRepeat: press > 0, ...key })
  }
  await keys.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
}

test('a combination goes by the place of its key, runs once and types nothing', async () => {
  await open('keys', 'k1')
  // From here on the pane shows every byte that it gets.
  await typeLine(page, 'k1', 'stty raw -echo; echo; cat -v')
  await page.keyboard.type('start')
  await screenShows(page, 'k1', /start$/)

  const added = () => {
    const text = readFileSync(join(journey.place.data, 'app/stats.json'), 'utf8')
    return Number(/"pane_added_total":\s*(\d+)/.exec(text)?.[1] ?? 0)
  }
  const before = added()
  await holdCtrlAltC()
  await until('the new pane in the statistics', () => added() > before)
  expect(added()).toBe(before + 1)
  expect(await page.locator('.workspace-view:not([hidden]) .pane-frame').count()).toBe(2)
  await page.evaluate(() => yelto.ptyInput('k1', 'end'))
  await screenShows(page, 'k1', /startend$/)

  // A window of one workspace has no use for the keys of the main one, and an agent would take some of them for Escape.
  await page.evaluate(() => yelto.popoutWorkspace('keys'))
  const other = await journey.application.pageWith('popout=keys')
  await other.locator('[data-pane-id="k1"] .xterm-helper-textarea').focus()
  await other.keyboard.press('Control+Alt+KeyN')
  await other.keyboard.type('x')
  await screenShows(page, 'k1', /startendx$/)
})

test('the palette understands either layout and knows what each window can do', async () => {
  await open('palette')
  const find = async (window: Page, query: string) => {
    const field = window.getByRole('combobox', { name: 'Поиск' })
    if (!(await field.isVisible())) await window.keyboard.press('Control+KeyK')
    await field.fill(query)
    return window.getByRole('option').allTextContents()
  }
  for (const query of ['ыуеештпы', 'yfcnhjqrb']) {
    expect(await find(page, query)).toContainEqual(expect.stringMatching(/^Настройки.*Ctrl\+,$/))
  }
  const here = (await find(page, 'claude здесь')).join('\n')
  expect([here.includes('Запустить Claude здесь'), here.includes('Новый терминал здесь')]).toEqual([true, false])
  expect(await find(page, 'действия')).toHaveLength(31)

  await page.evaluate(() => yelto.popoutWorkspace('palette'))
  const other = await journey.application.pageWith('popout=palette')
  await other.locator('.workspace-view').waitFor()
  const offered = await find(other, 'действия')
  expect(offered).toHaveLength(19)
  expect(offered).toContainEqual(expect.stringMatching(/^Встроить воркспейс обратно/))

  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+Alt+KeyH')
  await page.locator('.title-bar[data-place="dashboard"]').waitFor()
  expect(await find(page, 'действия')).toHaveLength(18)
  await page.keyboard.press('Escape')

  // Only the main window can show what this one makes.
  await find(other, 'новый воркспейс')
  await other.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'С чего начнём?' }).waitFor()
  await page.keyboard.press('Control+Alt+KeyH')
  await page.locator('.title-bar[data-place="dashboard"]').waitFor()
  expect((await find(other, 'новый воркспейс'))[0]).not.toContain('Ctrl')
  await other.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'С чего начнём?' }).waitFor()
})
