import { twoDigits } from '#shared/base'
import { START_FEN } from '#shared/online/games'

const TAG_LENGTH = 120
const LINE_LENGTH = 80

export interface PgnMeta {
  event?: string
  site?: string
  /** In milliseconds; now unless given. */
  date?: number
  white: string
  black: string
  /** "1-0", "0-1", "1/2-1/2", or "*" for a game that goes on. */
  result: string
  whiteElo?: number
  blackElo?: number
  /** "180+2" */
  timeControl?: string
  termination?: string
  /** The first position of a game that was played on from somewhere. */
  fen?: string
}

/** Names come from strangers, and a quote would end the tag. */
const pgnEsc = (value: string) =>
  value
    .replace(/[\\"]/g, '')
    .replace(/[\r\n]+/g, ' ')
    .slice(0, TAG_LENGTH)

function dayOf(ms: number): string {
  const date = new Date(ms)
  return [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join('.')
}

/** The moves with their numbers; a game that Black goes on with begins as "12... e5". */
function numbered(sanMoves: readonly string[], fen: string): string[] {
  const [, side, , , , full] = fen.split(' ')
  const before = 2 * (Number(full) - 1) + (side === 'b' ? 1 : 0)
  return sanMoves.flatMap((move, index) => {
    const number = Math.floor((before + index) / 2) + 1
    if ((before + index) % 2 === 0) return [`${number}.`, move]
    return index === 0 ? [`${number}...`, move] : [move]
  })
}

function wrap(words: readonly string[]): string {
  const lines: string[] = []
  for (const word of words) {
    const longer = `${lines.at(-1)} ${word}`
    if (lines.length > 0 && longer.length <= LINE_LENGTH) lines[lines.length - 1] = longer
    else lines.push(word)
  }
  return lines.join('\n')
}

/** The text of a game that other chess programs read. */
export function pgn(sanMoves: readonly string[], meta: PgnMeta): string {
  const tags: [name: string, value: string][] = [
    ['Event', meta.event ?? 'YeltoCode'],
    ['Site', meta.site ?? 'YeltoCode'],
    ['Date', dayOf(meta.date ?? Date.now())],
    ['Round', '-'],
    ['White', meta.white],
    ['Black', meta.black],
    ['Result', meta.result],
  ]
  const further = [
    ['WhiteElo', meta.whiteElo],
    ['BlackElo', meta.blackElo],
    ['TimeControl', meta.timeControl],
    ['Termination', meta.termination],
    ['SetUp', meta.fen && '1'],
    ['FEN', meta.fen],
  ] as const
  for (const [name, value] of further) if (value) tags.push([name, String(value)])

  const lines = tags.map(([name, value]) => `[${name} "${pgnEsc(value)}"]\n`)
  return `${lines.join('')}\n${wrap([...numbered(sanMoves, meta.fen ?? START_FEN), meta.result])}\n`
}
