import { GOMOKU_DIRECTIONS, GOMOKU_SIZE, type GomokuState, gomokuMove } from '#shared/online/games'
import { CellGrid } from './cell-grid.tsx'
import type { BoardProps } from './props.ts'
import './gomoku.css'

/** The cells of the first five stones in a row; none when there are no five. */
export function fiveAt(cells: GomokuState['cells'], n: number): Set<number> {
  for (const [cell, stone] of cells.entries()) {
    if (stone === null) continue
    for (const [dx, dy] of GOMOKU_DIRECTIONS) {
      const x = (cell % n) + 4 * dx
      const row = Array.from({ length: 5 }, (_, i) => cell + i * (dx + dy * n))
      if (x < n && row.every((each) => cells[each] === stone)) return new Set(row)
    }
  }
  return new Set()
}

const LINES = Array.from({ length: GOMOKU_SIZE }, (_, i) => i + 0.5)
const END = GOMOKU_SIZE - 0.5
const GRID = LINES.map((at) => `M.5 ${at}H${END}M${at} .5V${END}`).join('')
const STARS = [3, 11].flatMap((x) => [
  [x, 3],
  [x, 11],
]) as [number, number][]

const MIDDLE = (GOMOKU_SIZE ** 2 - 1) / 2

const NAMES = ['чёрный камень', 'белый камень']

export function Gomoku({ view, seat, legal, myTurn, onMove }: BoardProps<GomokuState>) {
  const { cells, last } = view
  const free = new Set(myTurn ? legal : [])
  const five = fiveAt(cells, GOMOKU_SIZE)
  return (
    <div className="gomoku">
      <svg viewBox={`0 0 ${GOMOKU_SIZE} ${GOMOKU_SIZE}`} aria-hidden="true">
        <path d={GRID} />
        {[[7, 7] as const, ...STARS].map(([x, y]) => (
          <circle key={`${x},${y}`} cx={x + 0.5} cy={y + 0.5} r=".12" />
        ))}
      </svg>
      <CellGrid
        label="Поле 15×15"
        columns={GOMOKU_SIZE}
        start={last >= 0 ? last : MIDDLE}
        live={myTurn}
        cells={cells.map((stone, cell) => {
          const can = free.has(gomokuMove(cell))
          return {
            label: `клетка ${gomokuMove(cell)}`,
            holds: NAMES[stone ?? -1],
            can,
            marks: [cell === last && 'last', five.has(cell) && 'win'].filter(Boolean).join(' '),
            content:
              stone === null ? (
                can && <i data-seat={seat === 1 ? 1 : 0} data-ghost="true" />
              ) : (
                <i key="stone" data-seat={stone} />
              ),
          }
        })}
        onPick={(cell) => free.has(gomokuMove(cell)) && onMove(gomokuMove(cell))}
      />
    </div>
  )
}
