import type { ElementHandle, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startCommunityService } from '../community/service.ts'
import { createAgentUser } from './support/agents.ts'
import { createPlace, startApplication, until } from './support/application.ts'
import { SETTLED, savedState, workspace } from './support/terminal.ts'

// The games in the real window, each played to its end.

const user = createAgentUser()

/** The agents' answer to every question: the first of these moves that is legal leads to the shortest mate there is. */
const FOOLS_MATE = 'f2f3 g2g4 e7e5 d8h4'

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name })
const resultOf = async (page: Page) =>
  (await page.getByRole('region', { name: 'Итог партии' }).innerText()).replace(/\s+/g, ' ')

async function openGames(page: Page) {
  await button(page, /^Игры$/).click()
  await page.getByRole('radiogroup', { name: 'Раздел игр' }).waitFor()
}

/** Bots answer at once: their pause is for people. */
const hurryBots = (page: Page) =>
  page.evaluate(() => {
    const wait = globalThis.setTimeout
    const hurried = (run: () => void, ms = 0, ...rest: []) => wait(run, ms >= 350 && ms <= 850 ? 0 : ms, ...rest)
    Object.assign(globalThis, { setTimeout: hurried })
  })

type Control = ElementHandle<Element>
type Act = (page: Page, control: Control) => Promise<void>

async function byMouse(page: Page, control: Control) {
  await control.scrollIntoViewIfNeeded()
  const [x, y] = await control.evaluate((element) => {
    const { left, top, width, height } = element.getBoundingClientRect()
    return [left + width / 2, top + height / 2] as const
  })
  await page.mouse.click(x, y)
}

const FOCUS_STOPS = 80

/** With Tab between controls, and with the arrow keys within a board, a hand of cards or a row of choices. */
async function byKeyboard(page: Page, control: Control) {
  const nextKeys = () =>
    control.evaluate((element) => {
      const here = document.activeElement!
      if (element === here) return []
      const group = element.closest('[role="grid"], [role="radiogroup"], [role="group"]')
      const isBehind = here.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_PRECEDING
      if (!group?.contains(here)) return [isBehind ? 'Shift+Tab' : 'Tab']
      const all = [...group.querySelectorAll('button')]
      const columns = group.querySelector('[role="row"]')?.childElementCount ?? all.length
      const [from, to] = [here, element].map((each) => all.indexOf(each as HTMLButtonElement)) as [number, number]
      const down = Math.floor(to / columns) - Math.floor(from / columns)
      const right = (to % columns) - (from % columns)
      return [
        ...Array<string>(Math.abs(down)).fill(down > 0 ? 'ArrowDown' : 'ArrowUp'),
        ...Array<string>(Math.abs(right)).fill(right > 0 ? 'ArrowRight' : 'ArrowLeft'),
      ]
    })
  for (let stop = 0; stop < FOCUS_STOPS; stop++) {
    // The other player's move has taken it away: there is another choice now.
    if (!(await control.evaluate((element) => element.isConnected))) return
    const keys = await nextKeys()
    if (keys.length === 0) return page.keyboard.press('Enter')
    for (const key of keys) await page.keyboard.press(key)
  }
  throw new Error(`The keyboard does not lead to ${await control.innerText()}`)
}

/** Where a begun move can go; else whatever can be played. */
const PLAYABLE = [
  '[data-marks~="target"]',
  '[role="gridcell"][aria-disabled="false"]',
  '.durak-hand [data-hot]',
  '.durak-bar button',
]

async function playToTheEnd(page: Page, act: Act) {
  for (;;) {
    const next = await page.waitForFunction((choices) => {
      if (document.querySelector('.game-over')) return 'over'
      return choices.map((choice) => document.querySelector(`.game-board ${choice}`)).find((found) => found)
    }, PLAYABLE)
    const control = next.asElement()
    if (!control) return
    await act(page, control as Control)
  }
}

async function begin(page: Page, game: string, act: Act, ...choices: string[]) {
  const press = async (role: 'radio' | 'button', name: string) =>
    act(page, (await page.getByRole(role, { name, exact: true }).elementHandle()) as Control)
  if (await button(page, /^Новая$/).isVisible()) await press('button', 'Новая')
  for (const choice of [game, ...choices]) await press('radio', choice)
  await press('button', `Играть · ${game}`)
}

async function drag(page: Page, from: string, to: string) {
  const centre = async (square: string) => {
    const cell = page.locator(`[role="gridcell"][aria-label^="${square}"]`)
    await cell.scrollIntoViewIfNeeded()
    const box = await cell.boundingBox()
    return [box!.x + box!.width / 2, box!.y + box!.height / 2] as const
  }
  await page.mouse.move(...(await centre(from)))
  await page.mouse.down()
  await page.mouse.move(...(await centre(to)), { steps: 5 })
  await page.mouse.up()
}

test('every game is played to its end, by mouse or by keyboard alone, and two agents play each other', async () => {
  user.write('moves.json', FOOLS_MATE)
  const page = await user.start({ AGENT_QUESTION: `файл ${user.path('moves.json')}` })
  await openGames(page)
  await hurryBots(page)
  const games: [string, Act][] = [
    ['Крестики-нолики', byKeyboard],
    ['Пять в ряд', byKeyboard],
    ['Дурак', byKeyboard],
    ['Шашки', byMouse],
    ['Морской бой', byMouse],
  ]
  for (const [game, act] of games) {
    await begin(page, game, act)
    await playToTheEnd(page, act)
  }

  await begin(page, 'Шахматы', byMouse, 'Мой ИИ')
  await page.locator('.player-card[data-me]').waitFor()
  const white = await page.locator('[data-me]', { hasText: 'белые' }).isVisible()
  for (const [from, to] of white ? ['f2f3', 'g2g4'].map(halves) : ['e7e5', 'd8h4'].map(halves)) {
    await page.locator(`[data-marks~="can"][aria-label^="${from}"]`).waitFor()
    await drag(page, from, to)
  }
  await until('the mate', async () => (await resultOf(page)).startsWith(white ? 'Поражение Мат' : 'Победа! Мат'))

  await begin(page, 'Шахматы', byMouse, 'ИИ × ИИ')
  await page.getByRole('heading', { name: 'Победил Codex' }).waitFor()
  expect(await resultOf(page)).toMatch(/^Победил Codex Мат /)
  await button(page, 'Копировать PGN').click()
  const pgn = await until('the copied game', async () => {
    const text = await page.evaluate(() => yelto.clipboardRead())
    return text?.startsWith('[Event') && text
  })
  expect(pgn.split('\n').map((line) => line.replace(/ ".*/, ''))).toEqual([
    '[Event',
    '[Site',
    '[Date',
    '[Round',
    '[White',
    '[Black',
    '[Result',
    '[Termination',
    '',
    '1. f3 e5 2. g4 Qh4# 0-1',
    '',
  ])

  await page.getByRole('radio', { name: 'История' }).click()
  await until('all seven games', async () => (await page.locator('.history-row').count()) === 7)
})

const halves = (move: string) => [move.slice(0, 2), move.slice(2)] as const

/** Plays a few moves, as the first player or the second, and gives up. */
async function loseOnPurpose(page: Page, game: string, moves: number) {
  const lobby = button(page, /^(\+ )?Новая$/)
  if (await lobby.isVisible()) await lobby.click()
  await page.getByRole('radio', { name: game, exact: true }).click()
  await button(page, `Играть · ${game}`).click()
  const played = page.locator('.game-moves button')
  for (let move = 0; move < moves; move++) {
    const before = await played.count()
    const piece = page.locator('.game-board [data-marks~="can"]').first()
    if (game === 'Шахматы') await piece.click()
    await page.locator('.game-board [aria-disabled="false"]:not([data-marks~="can"])').first().click()
    await until('the answer of the bot', async () => (await played.count()) >= before + 2)
  }
  // The question stands only for some seconds.
  await until('the end of the game', async () => {
    await page.getByRole('button', { name: 'Сдаться', exact: true }).click()
    const sure = button(page, 'Точно сдаться?').click({ timeout: 3000 })
    return sure.then(
      () => true,
      () => false,
    )
  })
  return resultOf(page)
}

test('a game that is given up costs rating, and the games of all windows outlive a restart', async () => {
  const games = { id: 'p1', agent: 'community', title: 'Чат и игры' }
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', user.agents.project, [games])))
  let page = await user.start()
  await openGames(page)
  expect(await loseOnPurpose(page, 'Шахматы', 2)).toMatch(/^Поражение Вы сдались Рейтинг 790 −10/)
  await loseOnPurpose(page, 'Крестики-нолики', 1)

  await page.evaluate(() => yelto.popoutWorkspace('w1'))
  const other = await user.pageWith('popout=w1')
  await other.getByRole('radio', { name: 'Игры' }).click()
  await loseOnPurpose(other, 'Пять в ряд', 1)
  await user.quit()

  page = await user.start()
  await openGames(page)
  await page.getByRole('radio', { name: 'История' }).click()
  await until('all three games', async () => (await page.locator('.history-row').count()) === 3)
  await button(page, /Шахматы.*Вы сдались/).click()
  await page.getByRole('grid', { name: 'Шахматная доска' }).waitFor()
  await page.getByRole('radio', { name: 'Рейтинг' }).click()
  await page.getByRole('tab', { name: /Шахматы/ }).click()
  await page.getByRole('img', { name: 'Рейтинг: было 800, сейчас 790' }).waitFor()
})

test('two people play a match, each in an application of his own', async () => {
  const service = await startCommunityService()
  const place = createPlace()
  place.write('app/settings.json', SETTLED)
  place.write('app/state.json', savedState(workspace('w1', place.home, [])))
  const anna = await user.start(service.environment(1))
  const env = { ...service.environment(2), YELTO_SMOKE: '' }
  const { page: boris, quit } = await startApplication({ place, env })
  try {
    for (const page of [anna, boris]) {
      await openGames(page)
      await page.getByRole('radio', { name: 'Люди' }).click()
    }
    await button(anna, /@boris.*Позвать/).click()
    await button(boris, /@anna.*Принять/).click()
    const move = async (page: Page, from: string, to: string) => {
      await page.locator(`.game-board [data-marks~="can"][aria-label^="${from}"]`).click()
      await page.locator(`.game-board [data-marks~="target"][aria-label^="${to}"]`).click()
    }
    await move(anna, 'e2', 'e4')
    await move(boris, 'e7', 'e5')
    await move(anna, 'g1', 'f3')
    await button(boris, 'Ничья').click()
    await button(anna, 'Согласиться').click()
    for (const page of [anna, boris]) await page.getByRole('heading', { name: 'Ничья' }).waitFor()
    await anna.getByRole('radio', { name: 'Рейтинг' }).click()
    await anna.getByRole('tab', { name: /Шахматы.*с людьми · Блиц/ }).waitFor()
  } finally {
    await quit()
    place.remove()
    await service.close()
  }
})
