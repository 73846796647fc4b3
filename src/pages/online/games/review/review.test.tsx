// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { useCommunity } from '#pages/model/community'
import { chess, fromFen } from '#shared/online/games'
import { type GameRecord, useGameHistory } from '../history/index.ts'
import { useGames } from '../play/index.ts'
import { GameHistory } from './game-history.tsx'
import { lineOf } from './line-of.ts'
import { openingOf } from './opening-of.ts'
import { fmtWhen, movesWord } from './texts.ts'

const NOON = new Date(2026, 4, 10, 12, 5).getTime()
const HOUR = 3_600_000

test.each([
  [NOON - 3 * HOUR, 'сегодня, 09:05'],
  [NOON - 13 * HOUR, 'вчера, 23:05'],
  [NOON - 50 * HOUR, '8 мая, 10:05'],
  [new Date(2025, 1, 3, 8).getTime(), '3 февр 2025 г., 08:00'],
])('%d reads "%s"', (ms, text) => expect(fmtWhen(ms, NOON)).toBe(text))

test.each([
  [1, '1 ход'],
  [7, '4 хода'],
  [22, '11 ходов'],
  [41, '21 ход'],
])('%d half-moves are "%s"', (plies, text) => expect(movesWord(plies)).toBe(text))

test('a game is walked through from where it began, unless its cards are unknown', () => {
  const start = fromFen('4k3/8/8/8/8/8/4P3/4K3 w - - 0 1')
  expect(lineOf({ game: 'chess', moves: ['e2e4', 'e8e7', 'e2e4'], start })?.san).toEqual(['e4', 'Ke7'])
  expect(lineOf({ game: 'durak', moves: [] })).toBeUndefined()
  expect(lineOf({ game: 'durak', moves: [], seed: 1 })?.states).toHaveLength(1)
  expect(lineOf({ game: 'go', moves: [] })).toBeUndefined()
})

test.each([
  ['e2e4 e7e5', 'Открытая игра'],
  ['e2e4 e7e5 g1f3 b8c6 f1b5 a7a6 b5a4 g8f6', 'Испанская партия, защита Морфи'],
  ['e2e4 e7e5 g1f3 b8c6 f1b5 f8c5', 'Испанская партия'],
  ['e2e4 e7e5 e2e4', 'Открытая игра'],
  ['a2a3 e7e5', ''],
  ['', ''],
])('%j is called "%s"', (moves, name) => {
  const played = { game: 'chess', moves: moves.split(' ').filter(Boolean) }
  expect(openingOf(played)).toBe(name)
  expect(openingOf({ ...played, start: chess.init(0) })).toBe('')
})

const MATE = ['f2f3', 'e7e5', 'g2g4', 'd8h4']
const record = (id: string, more: Partial<GameRecord> = {}): GameRecord => ({
  id,
  game: 'chess',
  at: 1,
  startedAt: NOON,
  source: 'bot',
  seat: 0,
  players: [
    { name: 'Вы', kind: 'me', elo: 800 },
    { name: 'Бот · средний', kind: 'bot', elo: 1000 },
  ],
  outcome: 'loss',
  winner: 1,
  reason: 'Мат',
  moves: MATE,
  seed: 1,
  rated: true,
  elo: { before: 800, after: 790 },
  ...more,
})

const clipboardWrite = vi.fn(async (_text: string) => {})
const rows = () => screen.queryAllByRole('button').map(({ textContent }) => textContent)
const click = (role: string, name: string | RegExp) =>
  act(async () => fireEvent.click(screen.getByRole(role, { name })))
const boardAt = (square: string) =>
  screen.getByRole('grid').querySelector(`[aria-label^="${square}"]`)?.getAttribute('aria-label')

beforeEach(() => {
  fakeBridge({ clipboardWrite })
  useCommunity.setState(useCommunity.getInitialState(), true)
  useGames.setState(useGames.getInitialState(), true)
  useGameHistory.setState({
    remote: [],
    records: [
      record('l:2', { at: 2 }),
      record('l:1', { game: 'gomoku', moves: ['7,7'], outcome: 'draw', winner: null, elo: undefined, helped: true }),
    ],
  })
  // A list measures its place, and there is none here.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(600)
})

test('the list tells how each game went, and narrows down', async () => {
  const page = await renderPage(<GameHistory />)
  expect(rows()[0]).toMatch(/^Бот · средний1000Шахматы · с ботомПоражениеМат−10.+2 хода$/)
  expect(rows()[1]).toContain('без рейтинга')
  expect(page.textContent).toContain('2партии0 побед · 0%1 ничья1 поражение')
  await click('radio', 'Ничьи')
  expect(rows()).toHaveLength(1)
  await click('radio', 'Шахматы')
  expect(page.textContent).toContain('Под этот фильтр партий нет.')
})

test('a finished game is stepped through, copied and played on', async () => {
  await renderPage(<GameHistory />)
  await act(async () => useGames.getState().set({ reviewId: 'l:2' }))
  expect(boardAt('h4')).toBe('h4 bQ')
  expect(screen.queryByRole('button', { name: 'Сыграть отсюда с ботом' })).toBeNull()
  async function keys(...pressed: string[]) {
    for (const key of pressed) await act(async () => fireEvent.keyDown(document.activeElement!, { key }))
  }
  await keys('Home')
  expect([boardAt('f2'), boardAt('h4')]).toEqual(['f2 wP', 'h4'])
  await keys('ArrowRight', 'ArrowRight', 'ArrowLeft')
  expect([boardAt('f3'), boardAt('e5')]).toEqual(['f3 wP', 'e5'])
  await click('button', 'Копировать PGN')
  expect(clipboardWrite.mock.lastCall?.[0]).toMatch(
    /\[Date "2026\.05\.10"\][\s\S]*\[White "Вы"\]\n\[Black "Бот · средний"\][\s\S]*\n\n1\. f3 e5 2\. g4 Qh4# 0-1\n$/,
  )
  await click('button', 'Сыграть отсюда с ботом')
  const { local, tab } = useGames.getState()
  expect([tab, local?.sides[1].kind, local?.start]).toEqual(['play', 'me', local?.state])
  expect(local && chess.turn(local.state as never)).toBe(1)
})

test('a game with hidden cards and no seed shows how it ended, and Escape leads back', async () => {
  useGameHistory.setState({
    records: [record('m', { game: 'durak', source: 'online', seed: undefined, moves: ['take'] })],
  })
  useGames.setState({ reviewId: 'm' })
  const page = await renderPage(<GameHistory />)
  expect(page.textContent).toContain('Ходы этой партии не сохранились: в ней скрытые карты.')
  expect(page.textContent).toContain('беру')
  await act(async () => fireEvent.keyDown(document.activeElement!, { key: 'Escape' }))
  expect(useGames.getState().reviewId).toBeNull()
})
