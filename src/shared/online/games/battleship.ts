import {
  copyOf,
  type GameDef,
  type GameState,
  IllegalMove,
  otherSeat,
  type Random,
  refuseOutOfTurn,
  type Seat,
  won,
} from './contract.ts'
import { pick, rng } from './random.ts'

const N = 10
const COLS = 'ABCDEFGHIJ'
const FLEET = [4, 3, 3, 2, 2, 2, 1, 1, 1, 1]
const TRIES = 200

type Ship = number[]

export interface BattleshipState extends GameState {
  /** The fleets of both seats. */
  ships: [Ship[], Ship[]]
  /** The cells at which each seat has fired, with those marked around a sunk ship. */
  shots: [number[], number[]]
  next: Seat
  /** The name of the latest cell fired at. */
  last: string
}

/** `#` sunk, `x` hit, `O` a ship that was not hit, `*` a miss, `.` unknown. */
export type FieldMark = '#' | 'x' | 'O' | '*' | '.'

interface Shown extends GameState {
  next: Seat
  last: string
}

export type BattleshipView =
  (Shown & { mine: FieldMark[]; theirs: FieldMark[] }) | (Shown & { boards: [FieldMark[], FieldMark[]] })

export const cellName = (cell: number) => `${COLS[cell % N]}${Math.floor(cell / N) + 1}`

const at = (x: number, y: number) => (x < 0 || y < 0 || x >= N || y >= N ? -1 : y * N + x)

/** The cell itself and those around it, row by row. */
function around(cell: number): number[] {
  const cells = []
  for (let dy = -1; dy <= 1; dy++) {
    for (let dx = -1; dx <= 1; dx++) cells.push(at((cell % N) + dx, Math.floor(cell / N) + dy))
  }
  return cells.filter((near) => near >= 0)
}

function placeShip(length: number, taken: Set<number>, rnd: Random): Ship | null {
  for (let tries = 0; tries < TRIES; tries++) {
    const isLevel = rnd() < 0.5
    const x = Math.floor(rnd() * (isLevel ? N - length + 1 : N))
    const y = Math.floor(rnd() * (isLevel ? N : N - length + 1))
    const ship = Array.from({ length }, (_, i) => (isLevel ? at(x + i, y) : at(x, y + i)))
    if (!ship.some((cell) => around(cell).some((near) => taken.has(near)))) return ship
  }
  return null
}

function place(rnd: Random): Ship[] {
  for (;;) {
    const fleet: Ship[] = []
    const taken = new Set<number>()
    for (const length of FLEET) {
      const ship = placeShip(length, taken, rnd)
      if (!ship) break
      for (const cell of ship) taken.add(cell)
      fleet.push(ship)
    }
    if (fleet.length === FLEET.length) return fleet
  }
}

const isSunk = (ship: Ship, shots: readonly number[]) => ship.every((cell) => shots.includes(cell))

function field({ ships, shots }: BattleshipState, owner: Seat, reveal: boolean): FieldMark[] {
  const fired = shots[otherSeat(owner)]
  const marks = Array<FieldMark>(N * N).fill('.')
  for (const cell of fired) marks[cell] = '*'
  for (const ship of ships[owner]) {
    const hit = isSunk(ship, fired) ? '#' : 'x'
    for (const cell of ship) marks[cell] = fired.includes(cell) ? hit : reveal ? 'O' : '.'
  }
  return marks
}

function parse(move: string): number {
  const [, column, row] = /^([A-J])(10|[1-9])$/.exec(move.trim().toUpperCase()) ?? []
  return column ? at(COLS.indexOf(column), Number(row) - 1) : -1
}

/** The unfired neighbours of hit cells, along the ship's line once two of them are known. */
function hunted(state: BattleshipState, seat: Seat): number[] {
  const hits = field(state, otherSeat(seat), false).flatMap((mark, cell) => (mark === 'x' ? [cell] : []))
  const isLevel = hits.length < 2 ? null : hits[1]! - hits[0]! === 1
  const steps = [
    ...(isLevel === false ? [] : [[1, 0] as const, [-1, 0] as const]),
    ...(isLevel === true ? [] : [[0, 1] as const, [0, -1] as const]),
  ]
  const cells = hits.flatMap((cell) => steps.map(([dx, dy]) => at((cell % N) + dx, Math.floor(cell / N) + dy)))
  return [...new Set(cells)].filter((cell) => cell >= 0 && !state.shots[seat].includes(cell))
}

export const battleship: GameDef<BattleshipState, BattleshipView> = {
  id: 'battleship',
  title: 'Морской бой',
  players: 2,
  hidden: true,
  init(seed) {
    const rnd = rng(seed)
    return { ships: [place(rnd), place(rnd)], shots: [[], []], next: 0, last: '', result: null }
  },
  turn: ({ result, next }) => (result ? null : next),
  legalMoves(state, seat) {
    if (battleship.turn(state) !== seat) return []
    const fired = new Set(state.shots[seat])
    return Array.from({ length: N * N }, (_, cell) => cell)
      .filter((cell) => !fired.has(cell))
      .map(cellName)
  },
  apply(state, seat, move) {
    refuseOutOfTurn(battleship.turn(state) === seat)
    const cell = parse(move)
    if (cell < 0 || state.shots[seat].includes(cell)) throw new IllegalMove()
    const after = copyOf(state)
    const shots = after.shots[seat]
    shots.push(cell)
    after.last = cellName(cell)
    const fleet = after.ships[otherSeat(seat)]
    const ship = fleet.find((cells) => cells.includes(cell))
    if (!ship) after.next = otherSeat(seat)
    else if (isSunk(ship, shots)) {
      for (const near of ship.flatMap(around)) if (!shots.includes(near)) shots.push(near)
      if (fleet.every((other) => isSunk(other, shots))) after.result = won(seat, 'Флот потоплен')
    }
    return after
  },
  result: ({ result }) => result,
  view(state, seat) {
    const { next, last, result } = state
    const isOver = result !== null
    if (seat !== 0 && seat !== 1) {
      return { boards: [field(state, 0, isOver), field(state, 1, isOver)], next, last, result }
    }
    return { mine: field(state, seat, true), theirs: field(state, otherSeat(seat), isOver), next, last, result }
  },
  describe(state, seat) {
    const marks = field(state, otherSeat(seat), false)
    const rows = Array.from(
      { length: N },
      (_, y) => `${String(y + 1).padStart(2)} ${marks.slice(y * N, (y + 1) * N).join(' ')}`,
    )
    return [
      'Морской бой. Поле соперника (. — не стреляли, * — мимо, x — ранен, # — потоплен):',
      `   ${[...COLS].join(' ')}`,
      ...rows,
      'Ход — клетка вида B5. Попадание даёт ещё один выстрел.',
    ].join('\n')
  },
  bot(state, seat, level, rnd) {
    const moves = battleship.legalMoves(state, seat)
    if (level <= 1) return pick(moves, rnd)
    const near = hunted(state, seat)
    if (near.length > 0) return cellName(pick(near, rnd))
    // Ships longer than one cell always touch a cell of this pattern.
    const even =
      level >= 3 ? moves.filter((move) => (COLS.indexOf(move[0]!) + Number(move.slice(1)) - 1) % 2 === 0) : []
    return pick(even.length > 0 ? even : moves, rnd)
  },
}
