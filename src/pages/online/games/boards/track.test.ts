import { expect, test } from 'vitest'
import {
  type CheckersState,
  checkers,
  chess,
  fromFen,
  type GameDef,
  type GameState,
  sq,
  sqName,
} from '#shared/online/games'
import { chessCaptured } from './captured.ts'
import { track } from './track.ts'

const boardOf = (state: GameState) => (state as GameState & { board: string[] }).board
const men = (placed: Record<string, string>) => Array.from({ length: 64 }, (_, square) => placed[sqName(square)] ?? '')

/** What slides where and what fades, as the boards show it. */
function change<State extends GameState>(
  def: GameDef<State>,
  state: State,
  move: string,
  colourOf: (code: string) => string,
) {
  const before = track(undefined, boardOf(state), colourOf)
  const after = track(before, boardOf(def.apply(state, 0, move)), colourOf)
  const slides = after.ids.flatMap((id, square) => {
    const from = before.ids.indexOf(id)
    return id && from !== square ? [`${from < 0 ? 'new' : sqName(from)}-${sqName(square)}`] : []
  })
  return { slides, gone: after.gone.map(({ code, square }) => code + sqName(square)) }
}

test.each([
  ['castling', 'r3k2r/8/8/8/8/8/8/R3K2R w KQkq - 0 1', 'e1c1', ['e1-c1', 'a1-d1'], []],
  ['en passant', '4k3/8/8/3pP3/8/8/8/4K3 w - d6 0 1', 'e5d6', ['e5-d6'], ['bPd5']],
  ['a promotion', '1n2k3/P7/8/8/8/8/8/4K3 w - - 0 1', 'a7b8q', ['a7-b8'], ['bNb8']],
  ['a capture by the same kind', '4k3/8/8/8/3p4/2P5/8/4K3 w - - 0 1', 'c3d4', ['c3-d4'], ['bPd4']],
])('%s keeps the pieces apart', (_, fen, move, slides, gone) => {
  expect(change(chess, fromFen(fen), move, (code) => code[0]!)).toEqual({ slides, gone })
})

test('a man that takes two and is crowned slides straight to its last square', () => {
  const state: CheckersState = {
    board: men({ c3: 'w', d4: 'b', d6: 'b', h8: 'b' }),
    next: 0,
    quiet: 0,
    last: '',
    result: null,
  }
  const moves = checkers.legalMoves(state, 0)
  expect(moves).toEqual(['c3:e5:c7'])
  const colourOf = (code: string) => code.toLowerCase()
  expect(change(checkers, state, moves[0]!, colourOf)).toEqual({ slides: ['c3-c7'], gone: ['bd4', 'bd6'] })
})

test('taken pieces and the difference count promoted pawns too', () => {
  const board = chess.init(0).board.with(sq('a2'), 'wQ').with(sq('d8'), '').with(sq('b8'), '').with(sq('g8'), '')
  expect(chessCaptured(board)).toEqual({ w: ['bQ', 'bN', 'bN'], b: ['wP'], diff: 8 + 15 })
})
