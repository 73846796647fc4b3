import { expect, test } from 'vitest'
import { chess, durak, GAMES, type GameId, isSeatView, rng } from './index.ts'

test.each(Object.values(GAMES))('whatever a seat or an onlooker sees of "$title" is a view', (def) => {
  const rnd = rng(5)
  let state = def.init(5)
  for (let seat = def.turn(state); ; seat = def.turn(state)) {
    for (const viewer of def.hidden ? [0, 1, -1] : [0]) {
      const received = JSON.parse(JSON.stringify(def.view(state, viewer)))
      expect(isSeatView(def.id, received), JSON.stringify(received)).toBe(true)
    }
    if (seat === null) break
    state = def.apply(state, seat, def.bot(state, seat, 1, rnd))
  }
})

const view = durak.view(durak.init(1), 0)
test.each<[string, GameId, unknown]>([
  ['nothing', 'chess', null],
  ['another game', 'chess', GAMES.checkers.init(1)],
  ['a board with a piece too many', 'chess', { ...chess.init(1), board: [...chess.init(1).board, 'wQ'] }],
  ['an unknown piece', 'chess', { ...chess.init(1), board: chess.init(1).board.with(9, '<b>') }],
  ['a hand that would fill the memory', 'durak', { ...view, hands: [view.hands[0], 1e9] }],
  ['an unknown card', 'durak', { ...view, trumpCard: '1X' }],
  ['a broken table', 'durak', { ...view, table: [null] }],
  ['a short field', 'battleship', { theirs: ['.'], result: null }],
  ['a result without a reason', 'tictactoe', { ...GAMES.tictactoe.init(1), result: { winner: 0, draw: false } }],
])('%s is no view', (_, game, value) => expect(isSeatView(game, value)).toBe(false))
