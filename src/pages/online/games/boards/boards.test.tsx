// @vitest-environment happy-dom
import { fireEvent, within } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { renderPage } from '#pages/kit/ui/testing'
import {
  type BattleshipState,
  type DurakState,
  fromFen,
  GAMES,
  type GameId,
  type GameState,
  sqName,
} from '#shared/online/games'
import { moveOfCard, stateLine } from './durak-play.ts'
import { fiveAt } from './gomoku.tsx'
import { Board, GameGlyph } from './index.ts'

type Shown = Awaited<ReturnType<typeof show>>['page']

async function show(id: GameId, state: GameState, { seat = 0 as 0 | 1, myTurn = true } = {}) {
  const def = GAMES[id]
  const onMove = vi.fn()
  const legal = myTurn ? def.legalMoves(state, seat) : []
  const page = within(
    await renderPage(
      <Board game={id} view={def.view(state, seat)} seat={seat} legal={legal} myTurn={myTurn} onMove={onMove} />,
    ),
  )
  const cell = (name: string) => page.getByRole('gridcell', { name })
  const press = (...names: string[]) => {
    for (const name of names) fireEvent.click(cell(name))
    return onMove.mock.calls.splice(0).flat()
  }
  return { page, cell, press, onMove }
}

const nameOf = (element: Element) => element.getAttribute('aria-label')!

const marked = (page: Shown, mark: string) =>
  page.getAllByRole('gridcell').flatMap((cell) => (cell.dataset.marks?.split(' ').includes(mark) ? nameOf(cell) : []))

test('a chess move is entered by two clicks, and shown before it is confirmed', async () => {
  const { page, press } = await show('chess', GAMES.chess.init(0))
  expect(press('e2 wP', 'g1 wN', 'g1 wN', 'e4')).toEqual([])
  expect(press('e2 wP')).toEqual([])
  expect(marked(page, 'target')).toEqual(['e4', 'e3'])
  expect(press('e4')).toEqual(['e2e4'])
  page.getByRole('gridcell', { name: 'e4 wP' })
})

test('the keyboard stays on the square to which it moved a piece', async () => {
  const { cell, press } = await show('chess', GAMES.chess.init(0))
  press('e2 wP')
  cell('e4').focus()
  expect(press('e4')).toEqual(['e2e4'])
  expect(nameOf(document.activeElement!)).toBe('e4 wP')
})

test('a pawn on the last rank asks what it becomes', async () => {
  const { page, press, onMove } = await show('chess', fromFen('7k/P7/8/8/8/8/8/K7 w - - 0 1'))
  expect(press('a7 wP', 'a8')).toEqual([])
  const choices = within(page.getByRole('group', { name: 'Превратить пешку в' })).getAllByRole('button')
  expect(choices.map(nameOf)).toEqual(['q', 'n', 'r', 'b'].map((kind) => `превратить в ${kind}`))
  fireEvent.click(choices[1]!)
  expect(onMove.mock.calls).toEqual([['a7a8n']])
  expect(page.queryByRole('group')).toBeNull()
})

test('black sees the board from its side; a mated king carries no mark', async () => {
  const checked = await show('chess', fromFen('4k3/8/8/8/8/8/4R3/4K3 b - - 0 1'), { seat: 1 })
  expect(nameOf(checked.page.getAllByRole('gridcell')[0]!)).toBe('h1')
  expect(marked(checked.page, 'check')).toEqual(['e8 bK'])
  const mated = GAMES.chess.apply(fromFen('6k1/5ppp/8/8/8/8/8/R3K3 w - - 0 1'), 0, 'a1a8')
  expect(marked((await show('chess', mated, { myTurn: false })).page, 'check')).toEqual([])
})

test('checkers are taken square by square', async () => {
  const placed: Record<string, string> = { c3: 'w', a1: 'w', d4: 'b', d6: 'b' }
  const board = Array.from({ length: 64 }, (_, square) => placed[sqName(square)] ?? '')
  const { page, press } = await show('checkers', { board, next: 0, quiet: 0, last: '', result: null } as GameState)
  expect(marked(page, 'movable')).toEqual(['c3'])
  expect(press('a1', 'c3', 'e5')).toEqual([])
  expect(marked(page, 'target')).toEqual(['c7'])
  expect(press('b2', 'c7')).toEqual([])
  expect(press('c3', 'e5', 'c7')).toEqual(['c3:e5:c7'])
})

test.each([
  ['tictactoe', 'клетка 5', '4'],
  ['gomoku', 'клетка 7,3', '7,3'],
  ['battleship', 'B5', 'B5'],
] as const)('a cell of %s can be played once, and only in turn', async (id, name, move) => {
  const state = GAMES[id].init(1)
  const field = async (shown: GameState, myTurn: boolean) => {
    const { page, onMove } = await show(id, shown, { myTurn })
    fireEvent.click(page.getAllByRole('gridcell', { name })[0]!)
    return onMove.mock.calls.flat()
  }
  expect(await field(state, false)).toEqual([])
  expect(await field(state, true)).toEqual([move])
  expect(await field(GAMES[id].apply(state, 0, move), true)).toEqual([])
})

test('cells around a sunk ship are no targets', async () => {
  const state = GAMES.battleship.init(1) as BattleshipState
  const [cell] = state.ships[1].at(-1)!
  const name = (at: number) => `${'ABCDEFGHIJ'[at % 10]}${Math.floor(at / 10) + 1}`
  const { page } = await show('battleship', GAMES.battleship.apply(state, 0, name(cell!)))
  const field = within(page.getByRole('grid', { name: 'Ваш выстрел' }))
  const near = field.getByRole('gridcell', { name: name(cell! % 10 ? cell! - 1 : cell! + 1) })
  expect([near.getAttribute('aria-disabled'), near.dataset.marks]).toEqual(['true', 'miss'])
})

test('ships that were not hit stay hidden until the end, whatever the service sends', async () => {
  const theirs = Array(100).fill('O')
  const shipsIn = async (result: object | null) => {
    const view = { mine: Array(100).fill('.'), theirs, result }
    const page = await renderPage(
      <Board game="battleship" view={view} seat={0} legal={[]} myTurn={false} onMove={() => {}} />,
    )
    return page.querySelectorAll('[data-marks~="ship"]').length
  }
  expect([await shipsIn(null), await shipsIn({ winner: 1, draw: false, reason: '' })]).toEqual([0, 100])
})

test('a row of six is marked by its first five, and none goes around the edge', () => {
  const stones = (...cells: number[]) => Array.from({ length: 225 }, (_, cell) => (cells.includes(cell) ? 1 : null))
  expect([...fiveAt(stones(31, 32, 33, 34, 35, 36), 15)]).toEqual([31, 32, 33, 34, 35])
  expect([...fiveAt(stones(60, 46, 32, 18, 4), 15)].sort()).toEqual([18, 32, 4, 46, 60])
  expect(fiveAt(stones(13, 14, 15, 16, 17), 15).size).toBe(0)
})

const DEFENCES = ['defend:7S:9S', 'defend:8S:9S', 'defend:8S:10S', 'take']
test.each([
  [['attack:6H', 'done'], '6H', undefined, 'attack:6H'],
  [DEFENCES, '9S', undefined, 'defend:7S:9S'],
  [DEFENCES, '9S', '8S', 'defend:8S:9S'],
  [DEFENCES, '10S', '7S', undefined],
])('of %j the card %s plays (%s selected) %s', (legal, card, selected, move) => {
  expect(moveOfCard(legal, card, selected)).toBe(move)
})

test('a game of durak at the table: attack, take, let him take', async () => {
  let state = GAMES.durak.init(1) as DurakState
  const cards = await show('durak', state)
  cards.page.getByText('Ваш заход — нажмите на карту')
  fireEvent.click(cards.page.getByRole('button', { name: '7♦' }))
  expect(cards.onMove.mock.calls).toEqual([['attack:7D']])
  state = GAMES.durak.apply(state, 0, 'attack:7D') as DurakState

  const defender = await show('durak', state, { seat: 1 })
  expect(defender.page.queryByText('8♦')).toBeNull()
  fireEvent.click(defender.page.getByRole('button', { name: 'Беру' }))
  expect(defender.onMove.mock.calls).toEqual([['take']])
  const { page } = await show('durak', GAMES.durak.apply(state, 1, 'take'))
  page.getByRole('button', { name: 'Пусть берёт' })
  page.getByText('Соперник берёт — можно подкинуть')
})

test.each([
  [{ attacks: true }, 'Соперник отбивается…'],
  [{ myTurn: true }, 'Отбивайтесь: выберите карту'],
  [{ taking: true }, 'Вы берёте'],
  [{ isOver: true, attacks: true, myTurn: true }, ''],
])('%j reads "%s"', (given, line) => {
  expect(stateLine({ isOver: false, attacks: false, taking: false, myTurn: false, ...given })).toBe(line)
})

test.each([
  ['go', {}],
  ['chess', { board: ['wK'] }],
  ['durak', null],
])('the board of "%s" says so when it cannot draw the position', async (game, view) => {
  const page = await renderPage(<Board game={game} view={view} seat={0} legal={[]} myTurn={false} onMove={() => {}} />)
  expect(page.textContent).toBe('Игра не поддерживается этой версией')
})

test.each(['go', '__proto__', 'constructor'])('a stranger may name a game "%s"', async (game) => {
  expect((await renderPage(<GameGlyph id={game} />)).textContent).toBe('🎲')
})
