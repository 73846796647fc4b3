import { cellName, type FieldMark, type SeatViews } from '#shared/online/games'
import { CellGrid } from './cell-grid.tsx'
import type { BoardProps } from './props.ts'
import './battleship.css'

const SIZE = 10
const COLS = [...'ABCDEFGHIJ']
const EMPTY = Array<FieldMark>(SIZE * SIZE).fill('.')

const NAMES: Readonly<Record<FieldMark, string | undefined>> = {
  '.': undefined,
  O: 'корабль',
  x: 'ранен',
  '#': 'потоплен',
  '*': 'мимо',
}
const MARKS: Readonly<Record<FieldMark, string>> = { '.': '', O: 'ship', x: 'ship hit', '#': 'ship sunk', '*': 'miss' }

interface FieldProps {
  cells: readonly FieldMark[]
  title: string
  /** The opponent's field, at which the user fires. */
  shoot?: boolean
  myTurn: boolean
  onMove(move: string): void
  small?: boolean
}

function Field({ cells, title, shoot = false, myTurn, onMove, small }: FieldProps) {
  const isTarget = (cell: number) => shoot && myTurn && cells[cell] === '.'
  return (
    <section className="battle-field" data-small={small || undefined}>
      <h3>{title}</h3>
      <div className="battle-columns" aria-hidden="true">
        {COLS.map((column) => (
          <span key={column}>{column}</span>
        ))}
      </div>
      <div className="battle-rows" aria-hidden="true">
        {COLS.map((column, row) => (
          <span key={column}>{row + 1}</span>
        ))}
      </div>
      <CellGrid
        label={title}
        columns={SIZE}
        live={shoot && myTurn}
        cells={cells.map((mark, cell) => ({
          label: cellName(cell),
          holds: NAMES[mark],
          can: isTarget(cell),
          marks: MARKS[mark],
        }))}
        onPick={(cell) => isTarget(cell) && onMove(cellName(cell))}
      />
    </section>
  )
}

/** Whatever a service sends: a ship that was not hit is seen only when the game is over. */
const veiled = (cells = EMPTY) => cells.map((mark) => (mark === 'O' ? '.' : mark))

export const Battleship = ({ view, myTurn, onMove }: BoardProps<SeatViews['battleship']>) => (
  <div className="battleship">
    <div>
      <Field
        shoot
        title={myTurn ? 'Ваш выстрел' : 'Поле соперника'}
        cells={view.result ? (view.theirs ?? EMPTY) : veiled(view.theirs)}
        myTurn={myTurn}
        onMove={onMove}
      />
      <Field small title="Ваш флот" cells={view.mine ?? EMPTY} myTurn={myTurn} onMove={onMove} />
    </div>
  </div>
)
