import { useState } from 'react'
import { type CheckersState, sqName } from '#shared/online/games'
import { enterSquare, nextSquares } from './checkers-path.ts'
import { Disc } from './checkers-piece.tsx'
import type { BoardProps } from './props.ts'
import { SquareBoard } from './square-board.tsx'
import { isTurned } from './squares.ts'
import { boardKey } from './track.ts'

const NAMES: Readonly<Record<string, string>> = {
  w: 'белая шашка',
  b: 'чёрная шашка',
  W: 'белая дамка',
  B: 'чёрная дамка',
}

export function CheckersBoard({ view, seat, legal, myTurn, onMove, last, flip }: BoardProps<CheckersState>) {
  const position = boardKey(view.board)
  const [entered, setEntered] = useState({ position, path: [] as string[] })
  if (entered.position !== position) setEntered({ position, path: [] })
  const path = myTurn ? entered.path : []
  const next = myTurn ? nextSquares(legal, path) : []
  const played = (last ?? view.last).split(/[-:]/)

  function pick(square: number) {
    if (!myTurn) return
    const { path: longer, move } = enterSquare(legal, path, sqName(square))
    setEntered({ position, path: longer })
    if (move) onMove(move)
  }

  function cellOf(square: number) {
    const name = sqName(square)
    const marks = [
      played.includes(name) && 'last',
      path.includes(name) && 'sel',
      next.includes(name) && (path.length > 0 ? 'target' : 'movable'),
    ]
    return {
      label: name,
      holds: NAMES[view.board[square]!],
      can: next.includes(name) || path[0] === name,
      marks: marks.filter(Boolean).join(' '),
    }
  }

  return (
    <SquareBoard
      label="Доска для шашек"
      board={view.board}
      turned={isTurned(seat, flip)}
      live={myTurn}
      cellOf={cellOf}
      colourOf={(code) => code.toLowerCase()}
      draw={(code) => <Disc code={code} />}
      onPick={pick}
    />
  )
}
