import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { LayoutNode, SavedState } from '#shared/window/state'
import { until, windowGone } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { drawn } from './support/screen.ts'
import { SETTLED, savedState, screenOf, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

const journey = createJourney()

beforeEach(() => {
  // Pixels are compared: the page has to have its own size.
  journey.place.write('app/settings.json', { ...SETTLED, scaleOnShrink: false })
  journey.place.write(
    'app/state.json',
    savedState(
      workspace('w1', journey.place.home, ['a', 'b', 'c'].map(shellPane)),
      workspace('w2', journey.place.home, []),
    ),
  )
})

async function start(): Promise<Page> {
  await journey.start()
  for (const id of ['a', 'b', 'c']) await screenShows(journey.application.page, id, /[$#]$/)
  return journey.application.page
}

const savedWorkspace = () => {
  const state: SavedState = JSON.parse(readFileSync(join(journey.place.data, 'app/state.json'), 'utf8'))
  return state.workspaces.find(({ id }) => id === 'w1')!
}

/** Rows as [a b], columns as {a b}. */
const shape = (node: LayoutNode | null): string => {
  if (!node || node.type === 'pane') return node?.paneId ?? ''
  const inside = node.children.map(shape).join(' ')
  return node.direction === 'row' ? `[${inside}]` : `{${inside}}`
}
const laidOut = (wanted: string) => until(`the layout ${wanted}`, () => shape(savedWorkspace().layout) === wanted)

const frame = (page: Page, id: string) => page.locator(`.pane-frame[data-pane-id="${id}"]`)
const boxOf = async (element: Locator) => (await element.boundingBox())!

/** From a point of one element to a point of another, in steps, as a hand does it. */
async function drag(page: Page, from: Locator, fromAt: [number, number], to: Locator, toAt: [number, number]) {
  const source = await boxOf(from)
  const target = await boxOf(to)
  await page.mouse.move(source.x + fromAt[0], source.y + fromAt[1])
  await page.mouse.down()
  await page.mouse.move(source.x + fromAt[0] + 8, source.y + fromAt[1] + 8, { steps: 2 })
  await page.mouse.move(target.x + toAt[0], target.y + toAt[1], { steps: 5 })
  // The page hears of an element that a drag has reached before it hears of a place on it.
  for (const step of [1, 0]) await page.mouse.move(target.x + toAt[0] + step, target.y + toAt[1])
  await drawn(page)
  const mark = page.locator('.split-landing')
  const marked = (await mark.isVisible()) ? await boxOf(mark) : undefined
  await page.mouse.up()
  return marked && [marked.x, marked.y, marked.width, marked.height]
}

async function chooseInMenu(page: Page, entry: string) {
  await page.getByRole('button', { name: 'Действия воркспейса' }).click()
  await page.getByText(entry, { exact: true }).click()
}

/** The panes' places, once they stand: nothing may slide any more. */
async function places(page: Page): Promise<Record<string, number[]>> {
  const read = (): Promise<Record<string, number[]>> =>
    page.$$eval('.workspace-view:not([hidden]) [data-pane-id]', (panes) =>
      Object.fromEntries(
        panes.map((pane) => {
          const { x, y, width, height } = pane.getBoundingClientRect()
          return [(pane as HTMLElement).dataset.paneId, [x, y, width, height]]
        }),
      ),
    )
  let last = await read()
  return until('panes at rest', async () => {
    await page.waitForTimeout(60)
    // On a busy machine a slide may stand still between two readings.
    const slides = await page.$$eval('.split-cell, .pane-window', (boxes) =>
      boxes.some((box) => box.getAnimations().length > 0),
    )
    const now = await read()
    const rests = JSON.stringify(now) === JSON.stringify(last)
    last = now
    return !slides && rests && now
  })
}

test('panes are arranged by hand, a restart brings all of it back, and terminals go through every layout', async () => {
  let page = await start()
  await frame(page, 'b')
    .locator('.pane-head')
    .click({ position: { x: 150, y: 10 } })
  await laidOut('{[a b] c}')
  const grid = await places(page)
  await frame(page, 'b').getByRole('button', { name: 'Действия панели' }).click()
  await page.getByText('Разделить вниз').click()
  await until('four panes', async () => Object.keys(await places(page)).length === 4)
  const { a, b, c, ...fresh } = await places(page)
  const [left, top, width, height] = grid.b as [number, number, number, number]
  const half = (height - 10) / 2
  expect([a, b, c]).toEqual([grid.a, [left, top, width, Math.ceil(half)], grid.c])
  expect(Object.values(fresh)).toEqual([[left, top + Math.ceil(half) + 10, width, Math.floor(half)]])
  await page.locator('.pane-frame.active').getByRole('button', { name: 'Закрыть панель' }).click()
  await laidOut('{[a b] c}')

  await typeLine(page, 'c', `sh -c 'echo at-w"or"k; exec sleep 1000'`)
  await screenShows(page, 'c', /^at-work$/m)
  await frame(page, 'c').getByRole('button', { name: 'Закрыть панель' }).click()
  const question = page.getByRole('alertdialog', { name: /ещё выполняется (sh|sleep)\. Закрыть\?/ })
  await question.getByRole('button', { name: 'Отмена' }).click()
  await page.keyboard.press('Control+C')

  const target = await boxOf(frame(page, 'a'))
  const middle: [number, number] = [target.width / 2, target.height / 2]
  const exchanged = await drag(page, frame(page, 'c').locator('.pane-head'), [200, 12], frame(page, 'a'), middle)
  await laidOut('{[c b] a}')
  expect([(await places(page)).c, exchanged]).toEqual([grid.a, grid.a])
  const beside = await drag(page, frame(page, 'a').locator('.pane-head'), [200, 12], frame(page, 'b'), [50, middle[1]])
  await laidOut('[c a b]')
  expect((await places(page)).a).toEqual(beside)
  const bar = page.locator('.split-bar').first()
  await drag(page, bar, [5, 100], bar, [95, 100])
  const split = await places(page)
  expect(split.c![2]).toBeGreaterThan(split.a![2]! + 80)

  await chooseInMenu(page, 'Холст')
  expect(await places(page)).toEqual(split)
  await drag(page, frame(page, 'a'), [150, 12], frame(page, 'a'), [110, 92])
  const canvas = await places(page)
  expect(canvas.a!.slice(0, 2)).toEqual([split.a![0]! - 40, split.a![1]! + 80])
  await until('the saved window', () => savedWorkspace().canvasArranged)

  await journey.application.quit()
  // Its window on the main canvas has been brought to the front for weeks.
  const geom = { x: 0, y: 0, w: 500, h: 400, z: 5000 }
  const state = JSON.parse(readFileSync(join(journey.place.data, 'app/state.json'), 'utf8'))
  journey.place.write('app/state.json', { ...state, mainCanvas: [{ workspaceId: 'w1', paneId: 'b', geom }] })
  page = await start()
  expect(await places(page)).toEqual(canvas)
  await chooseInMenu(page, 'Сплиты')
  expect(await places(page)).toEqual(split)

  // A terminal goes through every layout as it is.
  await typeLine(page, 'a', `trap 'echo resi"zed"' WINCH; echo pid-$$; seq 300; printf '\\e[2J\\e[H'`)
  const pid = (await screenShows(page, 'a', /^pid-\d+$/m)).match(/^pid-\d+$/m)?.[0]
  const widget = page.locator('[data-pane-id="a"] .xterm')
  await widget.evaluate((element) => Object.assign(element, { mark: true }))
  const viewport = page.locator('[data-pane-id="a"] .xterm-viewport')
  const linesBelow = () =>
    viewport.evaluate((area) => Math.round((area.scrollHeight - area.clientHeight - area.scrollTop) / 17))
  const keeps = async (below: number) => {
    await places(page)
    expect(await widget.evaluate((element) => 'mark' in element)).toBe(true)
    await until(`${below} lines below`, async () => (await linesBelow()) === below)
  }
  await keeps(0)
  await chooseInMenu(page, 'Холст')
  await keeps(0)
  await chooseInMenu(page, 'Сплиты')
  await keeps(0)
  expect(await screenOf(page, 'a')).not.toMatch(/^resized$/m)

  await page.getByRole('button', { name: 'Главный холст' }).click()
  await frame(page, 'b').getByRole('button', { name: 'Действия панели' }).click()
  await page.getByText('Открыть воркспейс', { exact: true }).click({ trial: true })
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Импорт терминала' }).click()
  await page.getByText('все блоком').first().click()
  await keeps(0)
  await page.getByRole('button', { name: 'w1', exact: true }).press('Enter')
  await keeps(0)

  const { x, y } = await boxOf(viewport)
  await page.mouse.move(x + 50, y + 50)
  await page.mouse.wheel(0, -400)
  let below = 0
  await until('an older line, standing still', async () => {
    const before = below
    // Until it stands, each picture moves the text on.
    await page.evaluate(async () => {
      for (let pictures = 0; pictures < 5; pictures++) await new Promise(requestAnimationFrame)
    })
    below = await linesBelow()
    return below > 10 && below === before
  })
  await chooseInMenu(page, 'Холст')
  await keeps(below)
  await typeLine(page, 'a', 'echo now-$$')
  await screenShows(page, 'a', pid!.replace('pid', 'now'))
})

test('two windows share a workspace, and the archive gives it back', async () => {
  const page = await start()
  await page.getByRole('button', { name: 'Показать панели' }).click()
  await chooseInMenu(page, 'Отдельное окно')
  const own = await journey.application.pageWith('popout=w1')
  await own.locator('[data-pane-id="a"] .xterm').waitFor()
  const typesIn = (window: Page, id: string) => window.locator(`[data-pane-id="${id}"] :focus`).waitFor()
  await page.locator('.pane-row-open').nth(1).click()
  await typesIn(own, 'b')
  await typeLine(own, 'a', 'echo in-own-window')
  await own.locator('[data-pane-id="a"] .xterm-helper-textarea').focus()
  await own.keyboard.type('echo unfinished')
  await screenShows(page, 'a', /echo unfinished$/)

  // The own window hears of everything that the main window saves.
  await own.evaluate(() => {
    const heard = Object.assign(globalThis, { saves: 0 })
    yelto.onStateChanged(() => heard.saves++)
  })
  const saves = () => own.evaluate(() => (globalThis as { saves?: number }).saves)
  await frame(own, 'a').locator('.pane-title').dblclick()
  await own.keyboard.type('Сборка')
  await own.keyboard.press('Enter')
  await page.locator('.pane-row').getByText('Сборка').waitFor()
  await page.waitForTimeout(300)
  expect(await saves()).toBe(0)
  await page.locator('.ws-row').last().click()
  await until('a save by the main window', saves)
  // The key that ended the name is not the terminal's.
  expect(await screenOf(page, 'a')).toMatch(/echo unfinished$/)

  // The user goes on where he was, whatever the main window showed.
  await chooseInMenu(own, 'Встроить обратно').catch(windowGone)
  await typesIn(page, 'a')
  expect(await screenOf(page, 'a')).toMatch(/echo unfinished$/)

  await page.locator('.ws-row').first().hover()
  await page
    .getByRole('button', { name: /^В архив/ })
    .first()
    .click()
  await until('the end of the programs', async () => !(await page.evaluate(() => yelto.ptyHas('a'))))
  await page.getByRole('button', { name: 'Архив' }).last().click()
  await page.locator('[data-archived] .ws-row').click()
  await screenShows(page, 'a', /in-own-window[\s\S]+перезапуск ───[\s\S]+[$#]$/)
})
