import {
  copyOf,
  drawn,
  type GameDef,
  type GameState,
  IllegalMove,
  otherSeat,
  refuseOutOfTurn,
  type Seat,
  won,
} from './contract.ts'
import { pick } from './random.ts'

export const GOMOKU_SIZE = 15

type Cells = (Seat | null)[]

export interface GomokuState extends GameState {
  /** Row by row from the top. */
  cells: Cells
  next: Seat
  /** The cell of the latest stone; −1 before the first. */
  last: number
}

export const GOMOKU_DIRECTIONS = [
  [1, 0],
  [0, 1],
  [1, 1],
  [1, -1],
] as const

/** The cell that many steps away; −1 beyond the edge. */
function away(cell: number, dx: number, dy: number): number {
  const x = (cell % GOMOKU_SIZE) + dx
  const y = Math.floor(cell / GOMOKU_SIZE) + dy
  return x < 0 || y < 0 || x >= GOMOKU_SIZE || y >= GOMOKU_SIZE ? -1 : y * GOMOKU_SIZE + x
}

/** How many stones of `who` follow the cell without a gap, up to `most`. */
function lineLen(cells: Cells, cell: number, dx: number, dy: number, who: Seat, most: number): number {
  let length = 0
  while (length < most && cells[away(cell, dx * (length + 1), dy * (length + 1))] === who) length++
  return length
}

const wins = (cells: Cells, cell: number, who: Seat) =>
  GOMOKU_DIRECTIONS.some(
    ([dx, dy]) =>
      lineLen(cells, cell, dx, dy, who, GOMOKU_SIZE) + lineLen(cells, cell, -dx, -dy, who, GOMOKU_SIZE) >= 4,
  )

/** What joining so many stones is worth, by the number of open ends. */
const WORTH = [
  [0, 0, 0],
  [1, 10, 10],
  [5, 40, 300],
  [50, 600, 5_000],
  [100_000, 100_000, 100_000],
] as const

function score(cells: Cells, cell: number, who: Seat): number {
  let total = 0
  for (const [dx, dy] of GOMOKU_DIRECTIONS) {
    const after = lineLen(cells, cell, dx, dy, who, 4)
    const before = lineLen(cells, cell, -dx, -dy, who, 4)
    const isOpen = (end: number) => end >= 0 && cells[end] === null
    const open =
      Number(isOpen(away(cell, dx * (after + 1), dy * (after + 1)))) +
      Number(isOpen(away(cell, -dx * (before + 1), -dy * (before + 1))))
    total += WORTH[Math.min(after + before, 4)]![open]!
  }
  return total
}

/** The empty cells near a stone, each once, in the order in which the bot draws for them. */
function candidates(cells: Cells): number[] {
  const near = new Set<number>()
  for (const [cell, stone] of cells.entries()) {
    if (stone === null) continue
    for (let dy = -2; dy <= 2; dy++) {
      for (let dx = -2; dx <= 2; dx++) {
        const at = away(cell, dx, dy)
        if (at >= 0 && cells[at] === null) near.add(at)
      }
    }
  }
  return [...near]
}

export const gomokuMove = (cell: number) => `${cell % GOMOKU_SIZE},${Math.floor(cell / GOMOKU_SIZE)}`

export const gomoku: GameDef<GomokuState, GomokuState> = {
  id: 'gomoku',
  title: 'Пять в ряд',
  players: 2,
  hidden: false,
  init: () => ({ cells: Array<null>(GOMOKU_SIZE ** 2).fill(null), next: 0, last: -1, result: null }),
  turn: ({ result, next }) => (result ? null : next),
  legalMoves: (state, seat) =>
    gomoku.turn(state) === seat ? state.cells.flatMap((cell, i) => (cell === null ? [gomokuMove(i)] : [])) : [],
  apply(state, seat, move) {
    refuseOutOfTurn(gomoku.turn(state) === seat)
    const [, x, y] = /^(\d{1,2}),(\d{1,2})$/.exec(move)?.map(Number) ?? []
    const cell = x! < GOMOKU_SIZE && y! < GOMOKU_SIZE ? y! * GOMOKU_SIZE + x! : -1
    if (state.cells[cell] !== null) throw new IllegalMove()
    const after = copyOf(state)
    after.cells[cell] = seat
    after.last = cell
    after.next = otherSeat(seat)
    if (wins(after.cells, cell, seat)) after.result = won(seat, 'Пять в ряд')
    else if (!after.cells.includes(null)) after.result = drawn('Поле заполнено')
    return after
  },
  result: ({ result }) => result,
  view: (state) => state,
  describe({ cells }, seat) {
    const numbers = Array.from({ length: GOMOKU_SIZE }, (_, i) => String(i).padStart(2))
    const rows = numbers.map((number, y) => {
      const row = cells.slice(y * GOMOKU_SIZE, (y + 1) * GOMOKU_SIZE)
      return `${number} ${row.map((cell) => ` ${cell === null ? '.' : 'XO'[cell]}`).join('')}`
    })
    return [
      `«Пять в ряд» 15×15, нужно выстроить 5 своих камней подряд по горизонтали, вертикали или диагонали. Вы — ${'XO'[seat]}. Ход записывается как "x,y" (столбец,строка).`,
      `   ${numbers.join('')}`,
      ...rows,
    ].join('\n')
  },
  bot({ cells }, seat, level, rnd) {
    if (cells.every((cell) => cell === null)) return '7,7'
    const attack = level >= 3 ? 1.1 : 1
    const defence = level <= 1 ? 0.5 : 1
    const noise = level <= 1 ? 200 : 1
    const near = candidates(cells)
    const values = near.map(
      (cell) => score(cells, cell, seat) * attack + score(cells, cell, otherSeat(seat)) * defence + rnd() * noise,
    )
    const best = Math.max(...values)
    return gomokuMove(
      pick(
        near.filter((_, i) => values[i] === best),
        rnd,
      ),
    )
  },
}
