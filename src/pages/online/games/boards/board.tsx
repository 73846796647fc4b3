import type { ComponentType } from 'react'
import { type GameId, isGameId, isSeatView, type SeatViews } from '#shared/online/games'
import { Battleship } from './battleship.tsx'
import { CheckersBoard } from './checkers-board.tsx'
import { ChessBoard } from './chess-board.tsx'
import { DurakTable } from './durak-table.tsx'
import { Gomoku } from './gomoku.tsx'
import type { BoardProps } from './props.ts'
import { TicTacToe } from './tictactoe.tsx'

const BOARDS: { readonly [Id in GameId]: ComponentType<BoardProps<SeatViews[Id]>> } = {
  chess: ChessBoard,
  checkers: CheckersBoard,
  tictactoe: TicTacToe,
  gomoku: Gomoku,
  durak: DurakTable,
  battleship: Battleship,
}

/** The board of a game. The view may come from a stranger, or from a newer version. */
export function Board({ game, ...props }: BoardProps & { game: string }) {
  if (!isGameId(game) || !isSeatView(game, props.view)) {
    return <div className="game-unknown">Игра не поддерживается этой версией</div>
  }
  const Chosen = BOARDS[game] as ComponentType<BoardProps>
  return <Chosen {...props} />
}
