import type { Page } from 'playwright-core'
import { GAMES } from '#shared/online/games'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED } from '../journeys/support/terminal.ts'
import { watchEchoes } from './support/echoes.ts'
import { atLeast, atMost, atMostMore, benchmark, median, percentile } from './support/measure.ts'
import { stateOfShells } from './support/saved-state.ts'

// The strongest bots think while pieces move and while somebody types in a terminal.

const MOVES = 6
const KEYS = 150

/** Makes the first move there is, and answers how long each picture stood until the bot had answered. */
const playOneMove = (page: Page) =>
  page.evaluate(async () => {
    const first = (...marks: string[]) =>
      document.querySelector<HTMLElement>(marks.map((mark) => `.game-board [data-marks~="${mark}"]`).join())
    const movesMade = () => document.querySelectorAll('.game-moves button').length
    const picture = () => new Promise<number>((resolve) => requestAnimationFrame(resolve))
    const before = movesMade()
    first('can')!.click()
    await picture()
    first('target', 'capture')!.click()
    const times = [await picture()]
    while (movesMade() < before + 2) times.push(await picture())
    return times.slice(1).map((time, index) => time - times[index]!)
  })

/** The bot that moves for an agent program thinks in a thread of the main process, through which every key passes. */
const thinkAgain = (page: Page) =>
  page.evaluate(
    async ([state, times]) => {
      const question = { game: 'chess', state, seat: 0, engine: 'none', level: 3 }
      for (let time = 0; time < times; time++) await yelto.gameAiMove(question)
    },
    [GAMES.chess.init(0), MOVES] as const,
  )

const click = (page: Page, role: 'button' | 'radio', name: string) =>
  page.getByRole(role, { name, exact: true }).first().click()

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const place = createPlace()
  atEnd(place.remove)
  place.write('app/state.json', stateOfShells(place.home, 1, 1))
  // Drawn with elements, so that the page can tell what is on the screen.
  place.write('app/settings.json', { ...SETTLED, renderer: 'dom' })
  const { page, quit } = await startApplication({ place, display: display.name })
  atEnd(quit)
  const echoes = await watchEchoes(page, 'w1p1')
  await echoes.focus()
  await echoes.typeKeys(KEYS)
  const atRest = await echoes.take()

  await click(page, 'button', 'Игры')
  await click(page, 'radio', 'Сильный')
  await click(page, 'button', 'Играть · Шахматы')
  const pictures: number[] = []
  for (let move = 0; move < MOVES; move++) {
    await page.locator('.game-board [data-marks~="can"]').first().waitFor()
    pictures.push(...(await playOneMove(page)))
  }

  await page.getByText('w1', { exact: true }).first().click()
  await echoes.focus()
  await echoes.typeDuring(thinkAgain(page))
  const whileThinking = await echoes.take()

  const echo = { unit: 'ms', peer: 'at rest' }
  return [
    {
      what: 'Pictures a second while the strongest bot thinks',
      unit: '1/s',
      ours: (1000 * pictures.length) / pictures.reduce((sum, time) => sum + time, 0),
      aim: atLeast(58, '1/s'),
    },
    { what: 'The longest that one stood, 99%', unit: 'ms', ours: percentile(pictures, 0.99), aim: atMost(34, 'ms') },
    { what: 'Key echo meanwhile, median', ...echo, ours: median(whileThinking), theirs: median(atRest) },
    {
      what: 'Key echo meanwhile, 99%',
      ...echo,
      ours: percentile(whileThinking, 0.99),
      theirs: percentile(atRest, 0.99),
      aim: atMostMore(10, 'ms'),
    },
  ]
})
