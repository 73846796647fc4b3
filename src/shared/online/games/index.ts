export { type AiMoveReply, type AiMoveRequest, PERSONAS } from './ai-move.ts'
export { type BattleshipState, battleship, cellName, type FieldMark } from './battleship.ts'
export { type BotQuestion, botMove } from './bot-move.ts'
export type { CheckersState } from './checkers/moves.ts'
export { checkers } from './checkers/rules.ts'
export { chessScore } from './chess/bot.ts'
export { inCheck, legal } from './chess/moves.ts'
export { type ChessState, fromFen, START_FEN, toFen } from './chess/position.ts'
export { chess } from './chess/rules.ts'
export {
  type BotLevel,
  type GameDef,
  type GameId,
  type GameResult,
  type GameState,
  otherSeat,
  type Seat,
} from './contract.ts'
export { cardSuit, cardText, type DurakState, type DurakView, durak, SUIT_RU } from './durak.ts'
export { GOMOKU_DIRECTIONS, GOMOKU_SIZE, type GomokuState, gomoku, gomokuMove } from './gomoku.ts'
export { pick, rng } from './random.ts'
export { GAMES, gameDef, isGameId } from './registry.ts'
export { replay } from './replay.ts'
export { isSeatView, type SeatViews } from './seat-view.ts'
export { fileOf, rankOf, sq, sqName } from './squares.ts'
export { LINES, type TicTacToeState } from './tictactoe.ts'
