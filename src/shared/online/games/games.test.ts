import { expect, test } from 'vitest'
import {
  battleship,
  cellName,
  checkers,
  chess,
  durak,
  fromFen,
  GAMES,
  type GameDef,
  type GameState,
  gameDef,
  legal,
  replay,
  rng,
} from './index.ts'

function perft<State extends GameState>(def: GameDef<State>, state: State, depth: number): number {
  const seat = def.turn(state)
  if (seat === null) return 0
  const moves = def.legalMoves(state, seat)
  if (depth === 1) return moves.length
  return moves.reduce((sum, move) => sum + perft(def, def.apply(state, seat, move), depth - 1), 0)
}

test('the generator draws what stored games were dealt from', () => {
  const draws = (seed: number) => {
    const rnd = rng(seed)
    return [rnd(), rnd()]
  }
  expect(draws(1)).toEqual([0.6270739405881613, 0.002735721180215478])
  expect(draws(0)[0]).toBe(0.26642920868471265)
  expect(draws(7 + 2 ** 32)).toEqual(draws(7))
})

test.each([
  ['chess', chess as GameDef, chess.init(0), [20, 400, 8_902]],
  [
    'chess with every kind of move',
    chess as GameDef,
    fromFen('r3k2r/p1ppqpb1/bn2pnp1/3PN3/1p2P3/2N2Q1p/PPPBBPPP/R3K2R w KQkq - 0 1'),
    [48, 2_039],
  ],
  ['checkers', checkers as GameDef, checkers.init(0), [7, 49, 302, 1_469, 7_482]],
])('%s has the known numbers of moves', (_, def, state, counts) => {
  expect(counts.map((_, i) => perft(def, state, i + 1))).toEqual(counts)
})

test('a king that can go on taking must land where it can', () => {
  const board = Array<string>(64).fill('')
  Object.assign(board, { 0: 'W', 18: 'b', 52: 'b' })
  expect(checkers.legalMoves({ board, next: 0, quiet: 0, last: '', result: null }, 0)).toEqual(['a1:f6:d8'])
})

test('a seed always deals the same', () => {
  const { hands, trump, attacker, deck } = durak.init(1)
  expect(hands.map((hand) => hand.join(' '))).toEqual(['QC 7D 8D 10H 10S 9H', 'KS QS KC 9D KH AC'])
  expect([trump, attacker, deck.length, deck.at(-1)]).toEqual(['C', 0, 24, 'JC'])
  expect(battleship.init(1).ships.map(([first]) => first!.map(cellName).join(' '))).toEqual([
    'A4 A5 A6 A7',
    'B5 B6 B7 B8',
  ])
})

test.each([
  ['chess', ['e2e3', 'c2c4', 'c2c4']],
  ['checkers', ['e3-d4', 'e3-f4', 'e3-f4']],
  ['tictactoe', ['0', '0', '5']],
])('the bots of %s open as they always did', (id, moves) => {
  const def = gameDef(id)
  expect([1, 2, 3].map((level) => def.bot(def.init(1), 0, level, rng(1)))).toEqual(moves)
})

test.each(Object.values(GAMES))('seeded games of "$title" end, and replay to the same position', (def) => {
  for (let seed = 1; seed <= 10; seed++) {
    const rnd = rng(seed)
    let state = def.init(seed)
    const moves = []
    for (let seat = def.turn(state); seat !== null; seat = def.turn(state)) {
      const before = JSON.stringify(state)
      const move = def.bot(state, seat, 1, rnd)
      moves.push(move)
      const next = def.apply(state, seat, move)
      expect(JSON.stringify(state)).toBe(before)
      state = next
    }
    expect(def.result(state)).toMatchObject({ reason: expect.any(String) })
    expect(replay(def, seed, moves).states.at(-1)).toEqual(state)
    expect(replay(def, seed, [...moves, moves[0]!]).bad).toBe(moves.length)
  }
})

test('legal lists promotions in their order', () => {
  expect(legal(fromFen('8/4P1k1/8/8/8/8/8/K7 w - - 0 1')).slice(-4)).toEqual(['e7e8q', 'e7e8r', 'e7e8b', 'e7e8n'])
})
