// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { type ChessState, checkers, chess, fromFen, type GameState, gameDef, gomoku } from '#shared/online/games'
import { stubBotThread } from '../bots/testing.ts'
import { useGameHistory } from '../history/index.ts'
import { botTakesDraw } from './draw-answer.ts'
import { type LocalGame, mySeat, resultOf, useGames } from './index.ts'
import { shareLastGame } from './last-game.ts'

const game = () => useGames.getState().local!
const lastRecord = () => useGameHistory.getState().records[0]
/** Longer than any bot waits before it moves. */
const answer = () => vi.advanceTimersByTimeAsync(900)
async function move(...moves: string[]) {
  for (const made of moves) {
    useGames.getState().localMove(made)
    await answer()
  }
}

beforeEach(() => {
  vi.useFakeTimers()
  stubBotThread()
  // The user gets the first seat.
  vi.spyOn(Math, 'random').mockReturnValue(0)
  useGames.setState(useGames.getInitialState(), true)
  useGameHistory.getState().clear()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

test('a resigned game against the bot is kept and costs rating', async () => {
  useGames.getState().start()
  useGames.getState().localMove('e2e5')
  expect(useGames.getState().error).toBe('Недопустимый ход')
  await move('e2e4')
  expect(game().log).toHaveLength(2)
  useGames.getState().resign()
  expect(resultOf(game())).toEqual({ winner: 1, draw: false, reason: 'Вы сдались' })
  expect(lastRecord()).toMatchObject({ outcome: 'loss', rated: true, elo: { before: 800, after: 790 } })
  expect(lastRecord()?.players.map(({ name, elo }) => [name, elo])).toEqual([
    ['Вы', 800],
    ['Бот · средний', 1000],
  ])
  expect(useGameHistory.getState().ratings['bot:chess']).toMatchObject({ elo: 790, games: 1, losses: 1, best: 800 })

  useGames.getState().rematch()
  expect(mySeat(game())).toBe(1)
  await answer()
  expect(game().log).toHaveLength(1)
  useGames.getState().resign()
  useGames.getState().start()
  useGames.getState().resign()
  // The game without a move is forgotten.
  expect(useGameHistory.getState().records.map(({ moves, rated }) => [moves.length, rated])).toEqual([
    [1, false],
    [2, true],
  ])
})

test('two agent programs play by themselves, for as long as somebody watches', async () => {
  const moves = { claude: ['f2f3', 'g2g4'], codex: ['e7e5', 'd8h4'] }
  let leave = useGames.getState().watch()
  const gameAiMove = vi.fn(async ({ engine }: { engine: string }) => {
    const made = moves[engine as 'claude'].shift()!
    if (made === 'e7e5') leave()
    return { move: made, say: `${made}!`, source: 'ai' as const }
  })
  fakeBridge({ gameAiMove })
  useGames.setState({ mode: 'aivai' })
  useGames.getState().start()
  await answer()
  expect(game().log).toEqual(['f2f3', 'e7e5'])
  expect(gameAiMove).toHaveBeenCalledTimes(2)
  leave = useGames.getState().watch()
  await answer()
  expect(resultOf(game())).toEqual({ winner: 1, draw: false, reason: 'Мат' })
  expect(game()).toMatchObject({ log: ['f2f3', 'e7e5', 'g2g4', 'd8h4'], say: 'd8h4!', sayBy: 1, thinking: false })
  expect(gameAiMove).toHaveBeenLastCalledWith(expect.objectContaining({ game: 'chess', seat: 1, level: 3 }))
  expect(lastRecord()).toMatchObject({ source: 'aivai', outcome: 'none', winner: 1, rated: false })
})

test('the bot moves for an agent program that fails; a move against the rules stops the game', async () => {
  const gameAiMove = vi.fn().mockRejectedValueOnce(new Error('Claude Code не отвечает'))
  fakeBridge({ gameAiMove })
  useGames.setState({ mode: 'ai', game: 'tictactoe', persona: 'unheard of' })
  useGames.getState().start()
  await move('4')
  expect(game()).toMatchObject({ note: 'Claude Code не отвечает', thinking: false })
  expect(game().log).toHaveLength(2)

  gameAiMove.mockResolvedValueOnce({ move: '4', source: 'ai' })
  await move(gameDef('tictactoe').legalMoves(game().state, 0)[0]!)
  expect(game()).toMatchObject({ thinking: false })
  expect(game().log).toHaveLength(3)
  expect(useGames.getState().error).toBe('Недопустимый ход')
})

test('a move can be taken back while the opponent thinks about it', async () => {
  useGames.getState().start()
  useGames.getState().takeback()
  expect(game().takebacks).toBe(0)
  useGames.getState().localMove('e2e4')
  expect(game().thinking).toBe(true)
  useGames.getState().takeback()
  await answer()
  expect(game()).toMatchObject({ log: [], thinking: false, takebacks: 1 })
  await move('d2d4', 'g1f3')
  useGames.getState().takeback()
  expect(game().log).toHaveLength(2)
  expect(game().states).toHaveLength(3)
  useGames.getState().resign()
  expect(lastRecord()).toMatchObject({ helped: true, rated: false })
})

test('an offer of a draw is answered once for each move', async () => {
  const offer = async () => {
    useGames.getState().offerDraw()
    await vi.advanceTimersByTimeAsync(0)
    return game().note
  }
  useGames.getState().start()
  await move('e2e4')
  expect(await offer()).toBe('Бот отказывается от ничьей')
  expect(await offer()).toBe('Снова предложить ничью можно после хода соперника')
  await move('d2d4')
  expect(await offer()).toBe('Бот отказывается от ничьей')
})

test('the user plays on from a position, unrated, and a lost bot takes the draw', async () => {
  const start = fromFen('4k3/8/8/8/8/8/8/QQ2K3 w - - 0 1')
  useGames.getState().startFrom('chess', { ...start, result: { winner: null, draw: true, reason: '' } } as GameState)
  expect(game()).toBeNull()
  useGames.getState().startFrom('chess', start)
  expect([mySeat(game()), game().sides[1]]).toEqual([0, { kind: 'bot', level: 2 }])
  await move('a1a2')
  useGames.getState().offerDraw()
  await answer()
  expect(lastRecord()).toMatchObject({ reason: 'Ничья по соглашению', outcome: 'draw', rated: false, start })
})

test('a hint counts only for the position that it was asked for', async () => {
  useGames.getState().startFrom('chess', fromFen('6k1/5ppp/8/8/8/8/8/R3K3 w - - 0 1'))
  void useGames.getState().hint()
  useGames.getState().localMove('a1a2')
  await answer()
  expect(game()).toMatchObject({ hint: undefined, hints: 0 })
  useGames.getState().takeback()
  void useGames.getState().hint()
  void useGames.getState().hint()
  await answer()
  expect(game()).toMatchObject({ hint: 'a1a8', hints: 1 })
})

test('a hint that comes meanwhile does not swallow the answer to an offer', async () => {
  useGames.getState().startFrom('chess', fromFen('6k1/5ppp/8/8/8/8/8/R3K3 w - - 0 1'))
  void useGames.getState().hint()
  useGames.getState().offerDraw()
  await answer()
  expect(game()).toMatchObject({ hints: 1, end: { reason: 'Ничья по соглашению' } })
})

const board = (pieces: string) => ({ ...checkers.init(0), board: pieces.split('') }) as GameState
const stones = (count: number) => ({ ...gomoku.init(0), cells: Array(225).fill(null).fill(0, 0, count) }) as GameState

test.each<[game: LocalGame['game'], state: GameState, moves: number, takes: boolean]>([
  ['chess', chess.init(0), 29, false],
  ['chess', chess.init(0), 30, true],
  // The program has a rook less, whoever is to move.
  ['chess', fromFen('4k3/8/8/8/8/8/8/R3K3 b - - 0 1'), 4, true],
  ['chess', fromFen('4k3/8/8/8/8/8/8/R3K3 w - - 0 1'), 4, true],
  ['checkers', board('wWb'), 4, true],
  ['checkers', board('wb'), 29, false],
  ['checkers', board('wB'), 30, true],
  ['checkers', board('wbb'), 30, false],
  ['tictactoe', gameDef('tictactoe').init(0), 0, true],
  ['gomoku', stones(120), 120, false],
  ['gomoku', stones(121), 121, true],
  ['durak', gameDef('durak').init(0), 90, false],
])('%s: the program at seat 1 takes a draw (%#)', async (id, state, moves, takes) => {
  const local = { game: id, state, log: Array(moves).fill('') } as unknown as LocalGame
  expect(await botTakesDraw(local, 1)).toBe(takes)
  expect((state as ChessState).result).toBeNull()
})

/** The games of another window, which hears of those in this one. */
async function openWindow() {
  const ends = [shareLastGame()]
  vi.resetModules()
  const popout = (await import('./index.ts')).useGames
  ends.push((await import('./last-game.ts')).shareLastGame())
  onTestFinished(() => ends.forEach((end) => void end()))
  return popout
}

test('two agent programs play on in the window that still shows them', async () => {
  const main = useGames
  useGames.setState({ mode: 'aivai' })
  const popout = await openWindow()
  main.getState().start()
  const leave = popout.getState().watch()
  const moves = ['f2f3', 'e7e5', 'g2g4', 'd8h4']
  const gameAiMove = vi.fn(async () => {
    const move = moves.shift()!
    if (move === 'f2f3') {
      await vi.waitFor(() => expect(game().thinking).toBe(true))
      main.getState().watch()
      leave()
    }
    return { move, source: 'ai' as const }
  })
  fakeBridge({ gameAiMove })
  await vi.waitFor(() => {
    popout.getState().resume()
    expect(popout.getState().local).not.toBeNull()
  })
  await vi.waitFor(() => expect(resultOf(game())).toMatchObject({ reason: 'Мат' }))
  expect(gameAiMove).toHaveBeenCalledTimes(4)
})

test('a game goes on in another window, also when the bot was thinking', async () => {
  const main = useGames
  main.getState().start()
  main.getState().localMove('e2e4')
  expect(game().thinking).toBe(true)
  const popout = await openWindow()
  const movesIn = ({ getState }: typeof main, count: number) =>
    vi.waitFor(() => {
      getState().resume()
      expect(getState().local).toMatchObject({ thinking: false, log: { length: count } })
    })
  await movesIn(popout, 2)
  popout.getState().localMove('a2a3')
  await movesIn(popout, 4)
  await movesIn(main, 4)
  // Both boards show the one game.
  await vi.waitFor(() => expect(popout.getState().local).toEqual(game()))
})
