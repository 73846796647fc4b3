// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { putMatch, useCommunity } from '#pages/model/community'
import type { OnlineMatch, RtFrame } from '#shared/online/community'
import { chess } from '#shared/online/games'
import { useGameHistory } from '../history/index.ts'
import * as sounds from '../sounds/synth.ts'
import { useGames } from './index.ts'
import { stubLocks } from './testing.ts'
import { watchMatches } from './watch-matches.ts'

const ME = 7
const match = (more: Partial<OnlineMatch> = {}): OnlineMatch => ({
  id: 'm1',
  game: 'chess',
  seats: [{ user: ME }, { user: 8 }],
  status: 'playing',
  turn: 0,
  moves: 0,
  view: chess.init(0),
  ...more,
})

let sent: RtFrame[]
let answer: (frame: RtFrame) => unknown

beforeEach(() => {
  sent = []
  answer = () => match()
  fakeBridge({
    rtRequest: async (frame) => {
      // Names are asked for a moment later, whenever that is.
      if (frame.t !== 'profile.get') sent.push(frame)
      try {
        return { ok: true, data: answer(frame) }
      } catch (error) {
        return { ok: false, code: 'no', message: (error as Error).message }
      }
    },
  })
  useGames.setState(useGames.getInitialState(), true)
  useCommunity.setState({ ...useCommunity.getInitialState(), me: { id: ME }, caps: ['games.v2'] }, true)
  useGameHistory.getState().clear()
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

test('a match is searched for with its clocks, if the service knows them', async () => {
  await useGames.getState().quick()
  expect(useGames.getState()).toMatchObject({ remoteId: 'm1', local: null })
  expect(useCommunity.getState().matches.m1).toMatchObject({ status: 'playing' })
  useGames.setState({ tc: 5 })
  await useGames.getState().quick()
  useGames.setState({ tc: 0 })
  useCommunity.setState({ caps: [] })
  await useGames.getState().quick()
  expect(sent).toEqual([
    { t: 'match.quick', game: 'chess', tc: { base: 180, inc: 2 } },
    { t: 'match.quick', game: 'chess' },
    { t: 'match.quick', game: 'chess' },
  ])
})

test('a double click looks for one opponent, and makes one move', async () => {
  const { quick, remoteMove } = useGames.getState()
  await Promise.all([quick(), quick()])
  await Promise.all([remoteMove('e2e4'), remoteMove('e2e4')])
  expect(sent.map(({ t }) => t)).toEqual(['match.quick', 'match.move'])
})

test('another game ends the search for an opponent, but no invitation and no match', async () => {
  const { quick, invite, openRemote, start } = useGames.getState()
  const resigned = () => sent.flatMap(({ t, match: id }) => (t === 'match.resign' ? [id] : []))
  let made = 0
  answer = ({ t }) => {
    if (t === 'match.quick' || t === 'match.create') return match({ id: `s${++made}`, status: 'waiting' })
    return t === 'dm.open' && { id: 'c1', kind: 'dm', title: '', seq: 0, readSeq: 0 }
  }
  await invite(8)
  await quick()
  await quick()
  expect(resigned()).toEqual(['s2'])
  start()
  expect(resigned()).toEqual(['s2', 's3'])
  await quick()
  putMatch(match({ id: 's4' }))
  openRemote('m1')
  expect(resigned()).toEqual(['s2', 's3'])
})

test('a search that is answered late takes no game away', async () => {
  const { quick, start } = useGames.getState()
  answer = ({ t }) => {
    // Tired of waiting, the user plays against the bot.
    if (t === 'match.quick') start()
    return match({ id: 's1', status: 'waiting' })
  }
  await quick()
  expect(useGames.getState()).toMatchObject({ remoteId: null, local: { game: 'chess' } })
  expect(sent.map(({ t }) => t)).toEqual(['match.quick', 'match.resign'])
  start()
  expect(sent).toHaveLength(2)
})

test('an invitation is a match and a card in the direct chat', async () => {
  answer = ({ t }) => (t === 'dm.open' ? { id: 'c1', kind: 'dm', title: '', seq: 0, readSeq: 0 } : match())
  await useGames.getState().invite(8, 'checkers')
  const tc = { base: 180, inc: 2 }
  const card = { kind: 'game', game: { matchId: 'm1', game: 'checkers', from: ME, mode: 'pvp' } }
  expect(sent).toEqual([
    { t: 'match.create', game: 'checkers', opponent: 8, rated: true, tc },
    { t: 'dm.open', user: 8 },
    { t: 'send', chat: 'c1', id: expect.stringMatching(/^[\da-f-]{36}$/), text: '', card },
  ])
  expect(useGames.getState()).toMatchObject({ remoteId: 'm1', error: '' })
})

test('whatever is done to the open match goes to the service', async () => {
  const { flag, abort, answer: reply, openRemote, remoteMove, ...games } = useGames.getState()
  await remoteMove('e2e4')
  expect(sent).toEqual([])
  openRemote('m1')
  await reply(true)
  putMatch(match({ offer: { kind: 'takeback', by: 1 } }))
  await reply(false)
  await remoteMove('e2e4')
  await abort()
  await flag()
  games.offerDraw()
  games.takeback()
  games.resign()
  await vi.waitFor(() => expect(sent).toHaveLength(7))
  expect(sent.map(({ match: id, ...frame }) => [id, frame])).toEqual([
    ['m1', { t: 'match.answer', kind: 'takeback', accept: false }],
    ['m1', { t: 'match.move', move: 'e2e4' }],
    ['m1', { t: 'match.abort' }],
    ['m1', { t: 'match.flag' }],
    ['m1', { t: 'match.offer', kind: 'draw' }],
    ['m1', { t: 'match.offer', kind: 'takeback' }],
    ['m1', { t: 'match.resign' }],
  ])
})

test('failures are shown, but not that of a clock', async () => {
  const failing = (message: string) => () => {
    throw new Error(message)
  }
  useGames.getState().openRemote('m1')
  answer = failing('Партия окончена')
  await useGames.getState().flag()
  expect(useGames.getState().error).toBe('')
  await useGames.getState().remoteMove('e2e4')
  expect(useGames.getState().error).toBe('Партия окончена')
  answer = failing('Недопустимый запрос')
  await useGames.getState().abort()
  expect(useGames.getState().error).toBe('Это появится после обновления приложения')
})

test('the answer to a move does not undo what the opponent has played since', async () => {
  putMatch(match({ moves: 2, updatedAt: 20 }))
  putMatch(match({ moves: 1, updatedAt: 10 }))
  expect(useCommunity.getState().matches.m1?.moves).toBe(2)
})

test("news of the user's matches are told in one window only", async () => {
  stubLocks()
  const playSound = vi.spyOn(sounds, 'playSound').mockImplementation(() => {})
  // Two windows, as far as this test can have them.
  const ends = [watchMatches(), watchMatches()]
  const heard = async (...kinds: string[]) => {
    await vi.waitFor(() => expect(playSound.mock.calls.map(([kind]) => kind)).toEqual(kinds))
    playSound.mockClear()
  }
  putMatch(match({ id: 'others', seats: [{ user: 8 }, { user: 9 }], offer: { kind: 'draw', by: 0 } }))
  putMatch(match())
  const view = chess.apply(chess.init(0), 0, 'e2e4')
  putMatch(match({ moves: 1, history: ['e2e4'], last: 'e2e4', view }))
  await heard('move')
  putMatch(match({ moves: 2, history: ['e2e4', 'd7d5'], view: { board: 'nonsense' }, offer: { kind: 'draw', by: 0 } }))
  await heard('move')
  putMatch(match({ moves: 2, offer: null }))
  putMatch(match({ moves: 2, offer: { kind: 'draw', by: 1 } }))
  await heard('offer')
  const result = { winner: 0 as const, draw: false, reason: 'Время вышло' }
  const finished = match({ moves: 2, history: ['e2e4', 'd7d5'], status: 'finished', result })
  putMatch({ ...finished, elo: [810, 900], delta: [20, -20], rated: true, finishedAt: 5 })
  await heard('end')
  expect(useGameHistory.getState().records).toMatchObject([
    { id: 'm1', source: 'online', outcome: 'win', elo: { before: 810, after: 830 }, at: 5, moves: ['e2e4', 'd7d5'] },
  ])
  for (const end of ends) end()
})
