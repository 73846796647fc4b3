import type { OcrBlock, OcrWord } from '#shared/screenshots'

/** The columns of the program's table that are read here. */
const WORD_LEVEL = '5'
const BOX_COLUMN = 6
const TEXT_COLUMN = 11

// In widths of a letter.
/** A narrower gap is no space: the program splits long keys at random. */
const SPACE = 0.3
/** A wider one parts columns. */
const COLUMN = 3

interface Piece {
  text: string
  x: number
  y: number
  w: number
  h: number
}

const middleOf = ({ y, h }: Piece): number => y + h / 2
const rightOf = ({ x, w }: Piece): number => x + w
const sum = (numbers: number[]): number => numbers.reduce((total, number) => total + number, 0)

/** The words in the program's table. `factor`: by how much the picture that it saw was enlarged. */
function wordsIn(table: string, factor: number): Piece[] {
  return table.split('\n').flatMap((row) => {
    const columns = row.split('\t')
    const text = columns[TEXT_COLUMN]?.trim()
    if (columns[0] !== WORD_LEVEL || !text) return []
    const [left = 0, top = 0, width = 0, height = 0] = columns.slice(BOX_COLUMN, BOX_COLUMN + 4).map(Number)
    const [x, y] = [Math.floor(left / factor), Math.floor(top / factor)]
    return [{ text, x, y, w: Math.ceil((left + width) / factor) - x, h: Math.ceil((top + height) / factor) - y }]
  })
}

/**
 * Puts words that stand side by side into one line. The program's own lines end at every "=", and a secret is often
 * known only by the name before that sign.
 */
function joinWords(words: Piece[]): Piece[][] {
  const usual = words.map(({ h }) => h).sort((a, b) => a - b)[words.length >> 1] ?? 0
  const isStroke = ({ h }: Piece) => h < usual / 2
  const sameRow = (one: Piece, other: Piece) => {
    const [low, high] = one.h < other.h ? [one.h, other.h] : [other.h, one.h]
    // What is much higher than text is an icon beside several lines.
    if (high > 2 * low && high > 2 * usual) return false
    return Math.abs(middleOf(one) - middleOf(other)) < high / 2
  }
  const lines: Piece[][] = []
  for (const word of words.toSorted((a, b) => a.x - b.x)) {
    const line = lines.find((pieces) => {
      const highest = pieces.reduce((most, piece) => (piece.h > most.h ? piece : most))
      const letter = sum(pieces.map(({ w }) => w)) / sum(pieces.map(({ text }) => text.length))
      const gap = word.x - rightOf(pieces.at(-1)!)
      return sameRow(highest, word) && gap < COLUMN * letter && (gap > -letter || isStroke(word))
    })
    if (!line) lines.push([word])
    // The lower stroke of an equals sign is read as a sign of its own.
    else if (rightOf(word) > rightOf(line.at(-1)!)) line.push(word)
  }
  return lines
}

function blockOf(pieces: Piece[]): OcrBlock {
  const letter = sum(pieces.map(({ w }) => w)) / sum(pieces.map(({ text }) => text.length))
  const words: OcrWord[] = []
  let text = ''
  let right = 0
  for (const piece of pieces) {
    if (text && piece.x - right > letter * SPACE) text += ' '
    words.push({ start: text.length, end: text.length + piece.text.length, x: piece.x, w: piece.w })
    text += piece.text
    right = rightOf(piece)
  }
  const x = pieces[0]!.x
  const y = Math.min(...pieces.map((piece) => piece.y))
  return { text, x, y, w: right - x, h: Math.max(...pieces.map((piece) => piece.y + piece.h)) - y, words }
}

export const linesOf = (table: string, factor: number): OcrBlock[] => joinWords(wordsIn(table, factor)).map(blockOf)
