import { LINES, type TicTacToeState } from '#shared/online/games'
import { CellGrid } from './cell-grid.tsx'
import { Mark } from './mark.tsx'
import type { BoardProps } from './props.ts'
import './tictactoe.css'

const NAMES = ['крестик', 'нолик']

/** The middle of a cell on a canvas of 3 × 3. */
const centre = (cell: number) => ({ x: (cell % 3) + 0.5, y: Math.floor(cell / 3) + 0.5 })

export function TicTacToe({ view, seat, legal, myTurn, onMove }: BoardProps<TicTacToeState>) {
  const { cells } = view
  const line = LINES.find(([a, b, c]) => cells[a] !== null && cells[a] === cells[b] && cells[a] === cells[c])
  const [from, to] = line ? [centre(line[0]), centre(line[2])] : []
  const isPlayable = (cell: number) => myTurn && legal.includes(String(cell))
  return (
    <div className="tictactoe">
      <CellGrid
        label="Поле 3×3"
        columns={3}
        live={myTurn}
        cells={cells.map((mark, cell) => ({
          label: `клетка ${cell + 1}`,
          holds: NAMES[mark ?? -1],
          can: isPlayable(cell),
          marks: (line as readonly number[] | undefined)?.includes(cell) ? 'win' : '',
          content:
            mark === null ? isPlayable(cell) && <Mark c={seat === 1 ? 1 : 0} ghost /> : <Mark key={mark} c={mark} />,
        }))}
        onPick={(cell) => isPlayable(cell) && onMove(String(cell))}
      >
        {from && to && (
          <svg viewBox="0 0 3 3" className="tictactoe-line" aria-hidden="true">
            <line x1={from.x} y1={from.y} x2={to.x} y2={to.y} pathLength="1" />
          </svg>
        )}
      </CellGrid>
    </div>
  )
}
