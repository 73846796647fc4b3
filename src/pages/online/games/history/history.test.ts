// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useCommunity } from '#pages/model/community'
import type { OnlineMatch } from '#shared/online/community'
import { allRecords, eloDelta, type GameRecord, matchRecord, statsOf, useGameHistory } from './index.ts'

const record = (id: string, more: Partial<GameRecord> = {}): GameRecord => ({
  id,
  game: 'chess',
  at: 1,
  startedAt: 1,
  source: 'bot',
  seat: 0,
  players: [
    { name: 'Вы', kind: 'me' },
    { name: 'Бот · средний', kind: 'bot', elo: 1000 },
  ],
  outcome: 'win',
  winner: 0,
  reason: 'Мат',
  moves: ['e2e4', 'e7e5'],
  rated: true,
  ratingKey: 'bot:chess',
  ...more,
})

const HISTORY = 'yelto_games_history_v1'
const RATINGS = 'yelto_games_rating_v1'
const history = () => useGameHistory.getState()
const ids = (records: readonly GameRecord[]) => records.map(({ id }) => id)

beforeEach(() => {
  localStorage.clear()
  history().clear()
})
afterEach(() => void vi.unstubAllGlobals())

test.each([
  [800, 1000, 1, 0, 30],
  [800, 1000, 0.5, 0, 10],
  [800, 1000, 0, 0, -10],
  [800, 1400, 1, 0, 39],
  [800, 800, 1, 9, 20],
  [800, 800, 1, 10, 14],
  [800, 800, 1, 30, 10],
  [1200, 1000, 0, 40, -15],
  [100, 600, 0, 0, -2],
])('%i against %i, score %d after %i games: %i', (elo, opponent, score, games, change) =>
  expect(eloDelta(elo, opponent, score, games)).toBe(change),
)

test('a game counts once for the rating, which never falls below 100', () => {
  history().add(record('1'))
  expect(history().records[0]?.elo).toEqual({ before: 800, after: 830 })
  history().add(record('1', { reason: 'Время вышло' }))
  expect(history().records).toMatchObject([{ reason: 'Время вышло' }])
  expect(history().ratings['bot:chess']).toMatchObject({ elo: 830, games: 1, wins: 1, best: 830 })
  const rating = { ...history().ratings['bot:chess']!, elo: 100, games: 1000 }
  localStorage.setItem(RATINGS, JSON.stringify({ 'bot:chess': rating }))
  history().add(record('2', { outcome: 'loss' }))
  expect(history().ratings['bot:chess']).toMatchObject({ elo: 100, games: 1001, losses: 1 })
})

test('games that another window finished meanwhile are kept', () => {
  history().add(record('mine', { at: 1 }))
  const theirs = record('theirs', { at: 2 })
  localStorage.setItem(HISTORY, JSON.stringify([theirs, ...history().records, null, { id: 'no game' }]))
  history().add(record('next', { at: 3 }))
  expect(ids(history().records)).toEqual(['next', 'theirs', 'mine'])
  expect(ids(JSON.parse(localStorage.getItem(HISTORY)!))).toEqual(['next', 'theirs', 'mine'])

  localStorage.setItem(HISTORY, JSON.stringify([theirs]))
  dispatchEvent(new StorageEvent('storage', { key: HISTORY }))
  expect(ids(history().records)).toEqual(['theirs'])
})

test('what the storage does not take is still known, and is stored once there is room', () => {
  const full = () => {
    throw new Error('full')
  }
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: full })
  history().add(record('1'))
  history().add(record('2', { at: 2 }))
  dispatchEvent(new StorageEvent('storage', { key: HISTORY }))
  expect(ids(history().records)).toEqual(['2', '1'])
  expect([history().ratings['bot:chess']?.games, history().unsaved]).toEqual([2, true])
  vi.unstubAllGlobals()
  history().add(record('3', { at: 3 }))
  expect([ids(JSON.parse(localStorage.getItem(HISTORY)!)), history().unsaved]).toEqual([['3', '2', '1'], false])
})

test('the oldest games and points are dropped', () => {
  const old = Array.from({ length: 400 }, (_, index) => record(`${index}`, { at: 400 - index }))
  localStorage.setItem(HISTORY, JSON.stringify(old))
  const points = Array.from({ length: 300 }, (_, at) => ({ at, elo: 800 }))
  localStorage.setItem(RATINGS, JSON.stringify({ 'bot:chess': { elo: 800, games: 300, best: 800, points } }))
  history().add(record('new', { at: 500 }))
  expect([history().records.length, ids(history().records)[0], ids(history().records).at(-1)]).toEqual([
    400,
    'new',
    '398',
  ])
  const kept = history().ratings['bot:chess']!.points
  expect([kept.length, kept[0]?.at, kept.at(-1)?.at]).toEqual([300, 1, 500])
})

test('local and online records make one list', () => {
  const elo = { before: 1, after: 2 }
  const remote = [record('both', { at: 2, elo }), record('replaced', { at: 3 }), record('replaced', { at: 4 })]
  history().setRemote(remote)
  history().setRemote([record('older', { at: 1 })], true)
  const records = [record('both', { at: 2, moves: [], source: 'online' }), record('local', { at: 5 })]
  const all = allRecords({ records, remote: history().remote })
  expect(ids(all)).toEqual(['local', 'replaced', 'both', 'older'])
  expect(all[2]).toMatchObject({ source: 'online', moves: ['e2e4', 'e7e5'], elo })
})

test('what the service told of one user is gone with him', () => {
  useCommunity.setState({ me: { id: 7 } })
  history().setRemote([record('theirs')])
  useCommunity.setState({ me: { id: 7, avatar: '🦊' } })
  expect(history().remote).toHaveLength(1)
  useCommunity.setState({ me: null })
  expect(history().remote).toEqual([])
})

test.each<[GameRecord['outcome'][], object]>([
  [[], { games: 0, streakKind: 'none', streak: 0 }],
  [['none', 'draw', 'none', 'draw', 'win'], { games: 3, wins: 1, draws: 2, losses: 0, streakKind: 'draw', streak: 2 }],
  [['loss', 'loss'], { games: 2, losses: 2, streakKind: 'loss', streak: 2 }],
])('the statistics of %j', (outcomes, stats) =>
  expect(statsOf(outcomes.map((outcome) => record('', { outcome })))).toMatchObject(stats),
)

test('only finished matches of known games become records', () => {
  const match: OnlineMatch = {
    id: 'm',
    game: 'gomoku',
    seats: [{ user: 8 }, { user: 7 }],
    status: 'finished',
    turn: null,
    moves: 1,
    view: null,
    result: { winner: 1, draw: false, reason: 'Время вышло' },
    tc: { base: 180, inc: 2 },
    updatedAt: 9,
  }
  const profiles = { 8: { id: 8, name: 'Anna', avatar: '🦊' } }
  expect(matchRecord(match, 7, profiles)).toMatchObject({
    at: 9,
    seat: 1,
    outcome: 'win',
    tc: '3 + 2',
    moves: [],
    rated: false,
    elo: undefined,
    players: [
      { name: 'Йелткодер 8', kind: 'human', avatar: '🦊' },
      { name: 'Вы', kind: 'me' },
    ],
  })
  expect(matchRecord({ ...match, seats: [{ user: 8 }] }, 7, {})).toMatchObject({
    seat: 0,
    outcome: 'none',
    players: [{ name: 'Йелткодер 8' }, { name: '—' }],
  })
  for (const more of [{ status: 'aborted' }, { result: null }, { game: 'go' }]) {
    expect(matchRecord({ ...match, ...more }, 7, {})).toBeNull()
  }
})
