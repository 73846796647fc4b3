import { cardText, type GameId, type GameResult } from '#shared/online/games'

/** How screens introduce the games; the colour tints the game's glyph. */
export const META: Readonly<Record<GameId, { blurb: string; color: string }>> = {
  chess: { blurb: 'Классика. Против бота, своего ИИ или человека', color: '#6f8cff' },
  checkers: { blurb: 'Русские шашки: бить обязательно, дамка летает', color: '#e0a24f' },
  durak: { blurb: 'Подкидной на двоих, 36 карт', color: '#3fbf86' },
  battleship: { blurb: 'Морской бой 10×10', color: '#3fb6d6' },
  gomoku: { blurb: 'Пять в ряд на поле 15×15', color: '#c99a5b' },
  tictactoe: { blurb: 'Крестики-нолики на разминку', color: '#b07bff' },
}

/** What the seats of a game are called, where they have names. */
export const SEAT: Readonly<Partial<Record<GameId, readonly [string, string]>>> = {
  chess: ['белые', 'чёрные'],
  checkers: ['белые', 'чёрные'],
  tictactoe: ['крестики', 'нолики'],
  gomoku: ['чёрные', 'белые'],
}

/** Columns of the gomoku board, which has no I: it looks like a 1. */
const GOMOKU = 'ABCDEFGHJKLMNOP'

function gomokuMove(move: string): string {
  const [x, y] = move.split(',').map(Number)
  return `${GOMOKU[x!] ?? '?'}${15 - y!}`
}

function durakMove(move: string): string {
  const [kind, card, own] = move.split(':')
  if (kind === 'attack' && card) return `ход ${cardText(card)}`
  if (kind === 'defend' && card && own) return `${cardText(own)} на ${cardText(card)}`
  return { take: 'беру', done: 'бито' }[move] ?? move
}

const MOVES: Partial<Record<string, (move: string) => string>> = {
  tictactoe: (move) => `клетка ${Number(move) + 1}`,
  gomoku: gomokuMove,
  durak: durakMove,
}

/** A move for the user to read. */
export const fmtMove = (game: string, move: string): string => MOVES[game]?.(move) ?? move

/** As PGN writes it. */
export function resultCode(result: Pick<GameResult, 'winner' | 'draw'> | null): string {
  if (result?.draw) return '1/2-1/2'
  return result?.winner === 0 ? '1-0' : result?.winner === 1 ? '0-1' : '*'
}

/** A change of a rating. */
export const signed = (change: number): string => (change < 0 ? `−${-change}` : `+${change}`)
