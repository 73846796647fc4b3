// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { useCommunity } from '#pages/model/community'
import type { OnlineRatingCard, RtFrame } from '#shared/online/community'
import { type LocalRating, useGameHistory } from '../history/index.ts'
import { chartShape, pointAt, readoutAt } from './chart-shape.ts'
import { GameRatings } from './game-ratings.tsx'
import { ladder, lastChange, ratingLines } from './lines.ts'

const DAY = 86_400_000
const rating = (more: Partial<LocalRating> = {}): LocalRating => ({
  elo: 790,
  games: 1,
  wins: 0,
  losses: 1,
  draws: 0,
  best: 800,
  points: [{ at: 5, elo: 790 }],
  ...more,
})
const CARD: OnlineRatingCard = {
  ratings: [
    { key: 'chess:blitz', elo: 1210, games: 2, wins: 2, draws: 0, losses: 0, best: 1210 },
    { key: 'durak:free', elo: 900, games: 1, wins: 0, draws: 0, losses: 1, best: 950 },
    { key: 'go:free', elo: 1, games: 9, wins: 0, draws: 0, losses: 9, best: 1 },
  ],
  log: [
    { key: 'chess:blitz', at: 10, elo: 1180, delta: -20 },
    { key: 'chess:blitz', at: 20, elo: 1210, delta: 30 },
  ],
}

test('every rating becomes a line, the most played first, and starts where it began', () => {
  const lines = ratingLines({ 'bot:chess': rating(), 'bot:go': rating({ games: 50 }) }, CARD)
  expect(lines.map((line) => [line.title, line.sub, line.points.map(({ elo }) => elo), lastChange(line)])).toEqual([
    ['Шахматы', 'с людьми · Блиц', [1200, 1180, 1210], 30],
    ['Шахматы', 'против ботов', [800, 790], -10],
    ['Дурак', 'с людьми', [], 0],
  ])
})

test('at the same strength the bot stands above the user', () => {
  expect(ladder(1000).map(({ name }) => name)).toEqual(['Бот · сильный', 'Бот · средний', 'Вы', 'Бот · лёгкий'])
})

const points = (...elos: number[]) => elos.map((elo, day) => ({ at: day * DAY, elo }))
const labels = (...elos: number[]) =>
  chartShape(points(...elos), 560).values.map(({ text, y }) => `${text} at ${Math.round(y)}`)

test('a chart labels its ends and its extremes, unless they are too close', () => {
  expect(labels(800, 790)).toEqual(['800 at 63', '790 at 123'])
  // The lowest has its label below.
  expect(labels(800, 900, 700, 850)).toEqual(['800 at 93', '900 at 22', '700 at 192', '850 at 57'])
  const crowded = [800, 900, ...Array(20).fill(850), 700, 850]
  expect(labels(...crowded)).toHaveLength(2)
  expect(labels(800, 800)).toEqual(['800 at 93', '800 at 93'])
})

test('many points have no dots of their own', () => {
  const drawn = (count: number) => {
    const { dots, ticks } = chartShape(points(...Array.from({ length: count }, (_, at) => 800 + at)), 560)
    return [dots.length, ticks.length]
  }
  expect([drawn(60), drawn(61)]).toEqual([
    [60, 60],
    [2, 0],
  ])
})

test('the pointer finds the nearest point, and its words stay in the chart', () => {
  expect([0, 155, 400, 999].map((x) => pointAt(x, 560, 5))).toEqual([0, 1, 3, 4])
  expect(readoutAt({ x: 30, y: 20 }, 560)).toEqual({ x: 30, y: 14, anchor: 'start' })
  expect(readoutAt({ x: 530, y: 90 }, 560)).toEqual({ x: 530, y: 78, anchor: 'end' })
})

let asked: RtFrame[]

beforeEach(() => {
  asked = []
  fakeBridge({
    rtRequest: async (frame) => {
      asked.push(frame)
      return { ok: true, data: frame.t === 'rating.get' ? CARD : [{ user: 5, nick: 'anna', avatar: '🦊', elo: 1500 }] }
    },
  })
  useCommunity.setState(useCommunity.getInitialState(), true)
  useGameHistory.setState({ ratings: { 'bot:chess': rating() }, online: null })
})

const goOnline = (...caps: string[]) => act(async () => useCommunity.setState({ status: { state: 'online' }, caps }))

test('ratings against people come with the connection, and show who leads', async () => {
  const page = await renderPage(<GameRatings />)
  expect(page.textContent).toContain('Лестница ботов')
  await goOnline('games.v2')
  expect(screen.getAllByRole('tab').map(({ textContent }) => textContent)).toEqual([
    'Шахматыс людьми · Блиц1210+30',
    'Шахматыпротив ботов790−10',
    'ТКДуракс людьми900',
  ])
  expect(page.textContent).toContain('Лидеры · Шахматы · Блиц🥇🦊 @anna1500')
  await act(async () => fireEvent.click(screen.getByRole('tab', { name: /против ботов/ })))
  expect(screen.getByRole('img').getAttribute('aria-label')).toBe('Рейтинг: было 800, сейчас 790')
  expect(page.textContent).toContain('0 побед · 0%0 ничьих · 0%1 поражение · 100%1 всего')
  expect(asked).toEqual([{ t: 'rating.get' }, { t: 'arena', game: 'chess', key: 'chess:blitz' }])
})

test('an old service is not asked for what it does not know', async () => {
  useGameHistory.setState({ ratings: {} })
  const page = await renderPage(<GameRatings />)
  await goOnline()
  expect(page.textContent).toContain('Рейтинг с людьми включится после обновления сервера.')
  expect(asked).toEqual([])
})
