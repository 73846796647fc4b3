import { Chess } from 'chess.js'
import { expect, test } from 'vitest'
import { chess, fromFen, pick, rng, START_FEN, toFen } from '#shared/online/games'
import { chessLine, openingName, pgn, san } from './index.ts'

const NAMES = { white: 'Белые', black: 'Чёрные' }

/** Listing all moves takes chess.js long: it does so at every fifth. */
const COMPARED = 5

// chess.js is the judge of the rules, too: they are ours.
test.each(Array.from({ length: 20 }, (_, seed) => seed))('random game %i is the one that chess.js knows', (seed) => {
  const rnd = rng(seed)
  const judge = new Chess()
  let state = chess.init(0)
  const moves: string[] = []
  for (let seat = chess.turn(state); seat !== null; seat = chess.turn(state)) {
    const legal = chess.legalMoves(state, seat)
    if (moves.length % COMPARED === 0) {
      const known = judge.moves({ verbose: true }).map(({ lan }) => lan)
      expect(legal.toSorted()).toEqual(known.toSorted())
    }
    const move = pick(legal, rnd)
    expect(san(state, move)).toBe(judge.move(move).san)
    moves.push(move)
    state = chess.apply(state, seat, move)
  }
  const holds = {
    Мат: judge.isCheckmate(),
    Пат: judge.isStalemate(),
    'Правило 50 ходов': judge.isDrawByFiftyMoves(),
    'Троекратное повторение': judge.isThreefoldRepetition(),
    'Недостаточно материала': judge.isInsufficientMaterial(),
  }
  expect(holds).toMatchObject({ [state.result!.reason]: true })

  const line = chessLine(moves)
  expect(line.states.at(-1)).toEqual(state)
  const reader = new Chess()
  reader.loadPgn(pgn(line.san, { ...NAMES, result: '*' }))
  expect(reader.history()).toEqual(line.san)
})

test.each([
  ['two knights on one rank', '4k3/8/8/8/8/5N2/8/1N2K3 w - - 0 1', 'b1d2', 'Nbd2'],
  ['two rooks on one file', '4k3/8/8/8/8/R7/8/R3K3 w - - 0 1', 'a1a2', 'R1a2'],
  ['three queens', '8/k7/8/8/4Q2Q/8/2K5/7Q w - - 0 1', 'h4e1', 'Qh4e1'],
  ['a pinned rival', '4k3/8/8/8/1b6/2N5/8/4K1N1 w - - 0 1', 'g1e2', 'Ne2'],
  ['en passant', '4k3/8/8/3pP3/8/8/8/4K3 w - d6 0 1', 'e5d6', 'exd6'],
  ['a capture that promotes and checks', '1n2k3/P7/8/8/8/8/8/4K3 w - - 0 1', 'a7b8q', 'axb8=Q+'],
  ['castling with check', '5k2/8/8/8/8/8/8/4K2R w K - 0 1', 'e1g1', 'O-O+'],
  ['mate', '6k1/5ppp/8/8/8/8/8/R3K3 w - - 0 1', 'a1a8', 'Ra8#'],
  ['a move from an empty square', START_FEN, 'e4e5', 'e4e5'],
  ['a move against the rules', START_FEN, 'e2e5', 'e5'],
])('%s is written as players do', (_, fen, move, text) => expect(san(fromFen(fen), move)).toBe(text))

test('a line ends before the first refused move, and may begin in any position', () => {
  const { states, ...line } = chessLine([' E2E4 ', 'e2e4', 'e7e5'])
  expect([states.length, line]).toEqual([2, { san: ['e4'], bad: 1 }])
  expect(chessLine(['e2e4', 'e7e5', 'g1f3']).san).toEqual(['e4', 'e5', 'Nf3'])
  expect(chessLine(['e2e4', 'c7c5'])).toMatchObject({ san: ['e4', 'c5'], states: { length: 3 } })
  expect(chessLine(['e2e4'])).toMatchObject({ san: ['e4'], states: { length: 2 } })
  const fen = '4k3/8/8/8/8/8/4P3/4K3 w - - 0 1'
  expect(toFen(chessLine([], fen).states[0]!)).toBe(fen)
})

test('a copied game has its tags, and no name can break them', () => {
  const text = pgn(['f3', 'e5', 'g4', 'Qh4#'], {
    date: new Date(2025, 2, 7).getTime(),
    white: 'Ан"на\\\r\nК'.padEnd(200, 'к'),
    black: 'Codex',
    result: '0-1',
    whiteElo: 0,
    blackElo: 1400,
    timeControl: '180+2',
    termination: 'Мат',
  })
  expect(text.split('\n')).toEqual([
    '[Event "YeltoCode"]',
    '[Site "YeltoCode"]',
    '[Date "2025.03.07"]',
    '[Round "-"]',
    `[White "${'Анна К'.padEnd(120, 'к')}"]`,
    '[Black "Codex"]',
    '[Result "0-1"]',
    '[BlackElo "1400"]',
    '[TimeControl "180+2"]',
    '[Termination "Мат"]',
    '',
    '1. f3 e5 2. g4 Qh4# 0-1',
    '',
  ])
  expect(pgn([], { ...NAMES, result: '*' })).toMatch(/\[Date "\d{4}\.\d\d\.\d\d"\][\s\S]*"\]\n\n\*\n$/)
  const lines = pgn(Array<string>(300).fill('Nf3'), { ...NAMES, result: '*' }).split('\n\n')[1]!
  expect(Math.max(...lines.split('\n').map(({ length }) => length))).toBeGreaterThan(74)
  expect(Math.max(...lines.split('\n').map(({ length }) => length))).toBeLessThanOrEqual(80)
})

test('a game that goes on from a position with Black to move can be read too', () => {
  const fen = '4k3/4p3/8/8/8/8/4P3/4K3 b - - 0 12'
  const line = chessLine(['e7e5', 'e2e4', 'e8e7'], fen)
  const reader = new Chess()
  reader.loadPgn(pgn(line.san, { ...NAMES, result: '*', fen }))
  expect([reader.fen(), reader.history()]).toEqual([toFen(line.states.at(-1)!), line.san])
})

test.each([
  ['e4 e5 Nf3 Nc6 Bb5 a6', 'Испанская партия, защита Морфи'],
  ['e4 e5 Nf3 Nc6 Bb5 Bc5', 'Испанская партия'],
  ['e4 e5 Nf3 Nc6 Bb5+ a6#', 'Испанская партия, защита Морфи'],
  ['e4 e5 Nf3 Nc6 Bb', 'Открытая игра'],
  ['a3 e5', ''],
  ['', ''],
])('"%s" is called "%s"', (moves, name) => expect(openingName(moves.split(' '))).toBe(name))
