import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { type ChessState, inCheck, sq, sqName } from '#shared/online/games'
import { usePieceDrag } from './chess-drag.ts'
import { PIECE_NAMES, PieceSvg } from './chess-piece.tsx'
import { Promotion } from './chess-promotion.tsx'
import type { BoardProps } from './props.ts'
import { SquareBoard } from './square-board.tsx'
import { isTurned } from './squares.ts'
import { boardKey } from './track.ts'

/** How long a move that nobody confirms stays on the board. */
const PENDING_MS = 5_000

interface Step {
  from: number
  to: number
}

/** What the user has begun. */
interface Begun {
  selected?: number
  promotion?: Step
}

const squaresOf = (move = '') => (/^([a-h][1-8]){2}/.test(move) ? [sq(move), sq(move.slice(2))] : [])

export function ChessBoard({ view, seat, legal, myTurn, onMove, last, flip, hint }: BoardProps<ChessState>) {
  const grid = useRef<HTMLDivElement>(null)
  const turned = isTurned(seat, flip)
  const key = boardKey(view.board)

  const [{ selected, promotion }, begin] = useState<Begun>({})
  const [pending, setPending] = useState<Step>()
  const [shown, setShown] = useState({ key, myTurn })
  if (shown.key !== key || shown.myTurn !== myTurn) {
    setShown({ key, myTurn })
    begin({})
    if (shown.key !== key) setPending(undefined)
  }
  useEffect(() => {
    if (!pending) return
    const timer = setTimeout(() => setPending(undefined), PENDING_MS)
    return () => clearTimeout(timer)
  }, [pending])
  const board = pending ? view.board.with(pending.to, view.board[pending.from]!).with(pending.from, '') : view.board

  const movesFrom = (square: number) => (myTurn ? legal.filter((move) => move.startsWith(sqName(square))) : [])
  const isMovable = (square: number) => view.board[square] !== '' && movesFrom(square).length > 0
  const targets = selected === undefined ? [] : movesFrom(selected).map((move) => sq(move.slice(2)))

  function move(from: number, to: number) {
    const moves = movesFrom(from).filter((each) => sq(each.slice(2)) === to)
    if (moves.length === 0) return
    if (moves.length > 1) return begin({ promotion: { from, to } })
    begin({})
    setPending({ from, to })
    onMove(moves[0]!)
  }

  function pick(square: number) {
    if (!myTurn) return
    if (selected !== undefined && targets.includes(square)) move(selected, square)
    else begin({ selected: isMovable(square) && square !== selected ? square : undefined })
  }

  function promote({ from, to }: Step, piece: string) {
    begin({})
    const chosen = sqName(from) + sqName(to) + piece
    if (legal.includes(chosen)) onMove(chosen)
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape' || selected === undefined) return
    event.stopPropagation()
    event.preventDefault()
    begin({})
  }

  const drag = usePieceDrag({
    board: grid,
    turned,
    isMovable,
    onStart: (from) => begin({ selected: from }),
    onDrop: move,
  })

  const played = squaresOf(last ?? view.last)
  const hinted = squaresOf(hint)
  const threatened = !view.result && inCheck(view) ? `${view.side}K` : undefined
  function cellOf(square: number) {
    const code = board[square]!
    const isTarget = targets.includes(square)
    const marks = {
      last: played.includes(square),
      hint: hinted.includes(square),
      sel: square === selected,
      check: code !== '' && code === threatened,
      target: isTarget && !code,
      capture: isTarget && code,
      over: isTarget && square === drag.over,
      can: isMovable(square),
    }
    return {
      label: code ? `${sqName(square)} ${code}` : sqName(square),
      holds: PIECE_NAMES[code],
      can: isTarget || isMovable(square),
      marks: Object.entries(marks)
        .flatMap(([mark, holds]) => (holds ? [mark] : []))
        .join(' '),
    }
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys of the board within
    <div className="chess-board" onKeyDown={onKeyDown}>
      <SquareBoard
        ref={grid}
        label="Шахматная доска"
        board={board}
        turned={turned}
        live={myTurn}
        cellOf={cellOf}
        colourOf={(code) => code[0]!}
        draw={(code) => <PieceSvg code={code} />}
        onPick={pick}
        onPointerDown={drag.onPointerDown}
      />
      {promotion && (
        <Promotion
          to={promotion.to}
          side={view.side}
          turned={turned}
          onChoose={(piece) => promote(promotion, piece)}
          onClose={() => begin({})}
        />
      )}
    </div>
  )
}
