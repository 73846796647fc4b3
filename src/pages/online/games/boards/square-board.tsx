import type { PointerEventHandler, ReactNode, Ref } from 'react'
import { fileOf, rankOf, sqName } from '#shared/online/games'
import { type Cell, CellGrid } from './cell-grid.tsx'
import { cellXY, place, visualOrder } from './squares.ts'
import { useTracked } from './track.ts'
import './square-board.css'

interface SquareBoardProps {
  label: string
  board: readonly string[]
  turned: boolean
  live: boolean
  cellOf(square: number): Omit<Cell, 'content'>
  colourOf(code: string): string
  draw(code: string): ReactNode
  onPick(square: number): void
  onPointerDown?: PointerEventHandler<HTMLElement>
  ref?: Ref<HTMLDivElement>
}

/** The leftmost squares show their rank, those at the bottom their file. */
function Coordinates({ square, turned }: { square: number; turned: boolean }) {
  const { x, y } = cellXY(square, turned)
  const [file, rank] = sqName(square)
  return (
    <>
      {x === 0 && <small data-side="left">{rank}</small>}
      {y === 7 && <small data-side="bottom">{file}</small>}
    </>
  )
}

/** Squares, and over them the pieces, which slide from one position to the next. */
export function SquareBoard(props: SquareBoardProps) {
  const { label, board, turned, live, cellOf, colourOf, draw, onPick, onPointerDown, ref } = props
  const { ids, gone } = useTracked(board, colourOf)
  const squares = visualOrder(turned)
  const cells = squares.map((square) => {
    const cell = cellOf(square)
    const shade = (fileOf(square) + rankOf(square)) % 2 === 0 ? 'dark ' : ''
    return { ...cell, marks: shade + (cell.marks ?? ''), content: <Coordinates square={square} turned={turned} /> }
  })
  const standing = board.flatMap((code, square) => (code ? [{ id: ids[square]!, code, square, isGone: false }] : []))
  // In the order of their ids: an element that changes its place among the others would jump instead of sliding.
  const pieces = [...standing, ...gone.map((piece) => ({ ...piece, isGone: true }))].sort((a, b) => a.id - b.id)
  return (
    <div className="game-squares">
      <CellGrid
        ref={ref}
        label={label}
        columns={8}
        cells={cells}
        live={live}
        onPick={(index) => onPick(squares[index]!)}
        onPointerDown={onPointerDown}
      >
        {pieces.map(({ id, code, square, isGone }) => (
          <div
            key={id}
            className="game-piece"
            aria-hidden="true"
            data-gone={isGone || undefined}
            data-square={isGone ? undefined : square}
            style={{ transform: place(square, turned) }}
          >
            {draw(code)}
          </div>
        ))}
      </CellGrid>
    </div>
  )
}
