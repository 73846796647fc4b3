import {
  findAllSecrets,
  findKnownForms,
  findLogins,
  findPasswords,
  findPaths,
  maskSecrets,
  type SecretMatch,
} from '#shared/secrets'

// A terminal shows long words in pieces, one below the other, where no pattern finds the whole.

/** What frames, prompts and scroll bars put around a text. */
const LEFT_EDGE = /^[\s\u2500-\u259f|>❯⎿↪]+/
const RIGHT_EDGE = /[\s\u2500-\u259f|]+$/
/** Some programs repeat a line's number in each of its rows. */
const NUMBER = /^\s*\d+\s/
/** Between panes that stand side by side. */
const BAR = /[│┃║|]/
/** So much room a break between two groups of digits may leave, or a scroll bar. */
const SLACK = 8
/** Narrower columns are those of tables. */
const NARROWEST = 20
/** Each row of a private key is longer, but for the last. */
const SHORTEST_KEY_ROW = 40

/** A line of an `.env` file behind a line's number, a mark of a diff or the command that sets it. */
const ENV_LINE = /^[^\p{L}\n]*(?:(?:export|set)\s+)?([A-Z][A-Z\d_]{2,}\s*=\s*\S{8,})$/u

interface Piece {
  row: number
  /** Where its text begins in the row. */
  start: number
  text: string
  /** Where its text ends in its column. */
  end: number
}

function pieceOf(row: number, column: string, offset = 0): Piece {
  const start = LEFT_EDGE.exec(column)?.[0].length ?? 0
  const text = column.slice(start).replace(RIGHT_EDGE, '')
  return { row, start: offset + start, text, end: start + text.length }
}

/** The screen as one column, and as several where bars part it. */
function columnsOf(rows: readonly string[]): Piece[][] {
  const whole = rows.map((row, i) => {
    const number = NUMBER.exec(row)?.[0]
    return number && rows[i - 1]?.startsWith(number)
      ? pieceOf(i, row.slice(number.length), number.length)
      : pieceOf(i, row)
  })
  if (!whole.some(({ text }) => BAR.test(text))) return [whole]
  const columns: Piece[][] = []
  for (const [i, row] of rows.entries()) {
    let offset = 0
    const cells = row.split(BAR)
    for (const [place, cell] of cells.length > 1 ? cells.entries() : []) {
      columns[place] ??= []
      columns[place].push(pieceOf(i, cell, offset))
      offset += cell.length + 1
    }
  }
  return [whole, ...columns]
}

/** A piece that was broken fills its column, so the next one is hardly longer. */
const goesOn = (piece: Piece, next: Piece | undefined): boolean =>
  next?.row === piece.row + 1 && piece.text.length >= NARROWEST && piece.end + SLACK >= next.end

/** Whether the next row's first word had no room in this one: else the line ends here. */
const lacksRoom = (piece: Piece, next: Piece | undefined): boolean =>
  next?.row === piece.row + 1 && piece.end + 1 + next.text.search(/\s|$/) > next.end

/** The pieces as one text, and what of each a match covers. `behind`: what parts a piece from the next. */
function join(pieces: readonly Piece[], behind: (piece: Piece, index: number) => string) {
  let joined = ''
  const places = pieces.map((piece, i) => {
    const at = joined.length
    joined += piece.text + behind(piece, i)
    return { piece, at, end: at + piece.text.length }
  })
  const partsOf = (match: { start: number; end: number }) =>
    places
      .filter(({ at, end }) => at < match.end && end > match.start)
      .map(({ piece, at, end }) => ({
        piece,
        from: Math.max(match.start, at) - at,
        to: Math.min(match.end, end) - at,
      }))
  return { joined, partsOf }
}

/** The kinds that the words before them tell. */
const GIVEN = new Set(['password', 'given-password', 'given-key'])

/** Digits of neighbouring rows often look like a card's number; but dates and times have short groups. */
const isLikely = ({ id, value }: SecretMatch): boolean =>
  id !== 'card' ||
  value
    .trim()
    .split(/[ -]/)
    .every(({ length }) => length >= 4)

/**
 * A row of a private key: behind a line's number, a diff's sign, a quote or the key's first marker, and with the line breaks
 * that JSON and code write into it.
 */
const KEY_ROW = new RegExp(
  [
    String.raw`^((?:[\d\s│|:→+-]*[\s│|:→-])?["'\x60]?|.*?-----)`,
    String.raw`((?:[A-Za-z\d+/]|\\+[nr])*[A-Za-z\d+/]={0,2}(?:\\+[nr])*)`,
    String.raw`(?:-----.*|["'\x60\s,;+\\]*)$`,
  ].join(''),
)
const KEY_MARKER = /-----BEGIN [A-Z\d ]*PRIVATE KEY-----$/
const beginsKey = (text: string): boolean =>
  text.length >= SHORTEST_KEY_ROW && /\d/.test(text) && /[a-z]/.test(text) && /[A-Z]/.test(text)

/** Hides secrets and paths of which a row shows only a part. The rows keep their lengths. */
export function hideWrapped(rows: readonly string[], localPaths: readonly string[]): string[] {
  const hidden = [...rows]
  const hide = ({ row, start }: Piece, from: number, to: number) => {
    const shown = hidden[row]!
    hidden[row] = shown.slice(0, start + from) + '•'.repeat(to - from) + shown.slice(start + to)
  }

  const columns = columnsOf(rows)
  for (const pieces of columns) {
    const widest = Math.max(...pieces.map(({ end }) => end))
    for (const [i, piece] of pieces.entries()) {
      const { text, end } = piece
      const line = ENV_LINE.exec(text)?.[1]
      if (line) hide(piece, text.length - line.length, text.length)
      const next = pieces[i + 1]
      // A password has no form that would tell where it ends: only a row that fills its column goes on in the next one.
      const last = next && end === widest && findPasswords(text + next.text).find((found) => found.end > text.length)
      if (last) {
        hide(piece, Math.min(last.start, text.length), text.length)
        hide(next, Math.max(0, last.start - text.length), last.end - text.length)
      }
    }
    /** How far the rows reach that go on in the present one. */
    let width = 0
    const { joined, partsOf } = join(pieces, (piece, i) => {
      const isBroken = piece.end + SLACK >= width && goesOn(piece, pieces[i + 1])
      width = isBroken ? Math.max(width, piece.end) : 0
      return isBroken ? '' : '\n'
    })
    const secrets = [...findKnownForms(joined).filter(isLikely), ...findLogins(joined)]
    for (const match of [...secrets, ...findPaths(joined, localPaths)]) {
      const parts = partsOf(match)
      // What stands in one row is found there.
      if (parts.length < 2) continue
      for (const { piece, from, to } of parts) hide(piece, from, to)
    }
    // Broken between words or within those that tell of it, a password or key stands in the row below them.
    const words = join(pieces, (piece, i) => (lacksRoom(piece, pieces[i + 1]) ? ' ' : '\n'))
    const isGiven = ({ id }: SecretMatch) => GIVEN.has(id)
    const given = [
      ...secrets.filter(isGiven).flatMap(partsOf),
      ...findAllSecrets(words.joined).filter(isGiven).flatMap(words.partsOf),
    ]
    const below = new Set(given.map(({ piece }) => piece))
    const alone = new Map(Array.from(below, (piece) => [piece, maskSecrets(piece.text)]))
    for (const { piece, from, to } of given) {
      if (alone.get(piece)!.includes(piece.text.slice(from, to))) hide(piece, from, to)
    }
  }

  // A private key may be longer than the screen, which then shows neither its first nor its last line.
  let inKey = false
  for (const piece of columns[0]!) {
    const [, before = '', key = ''] = KEY_ROW.exec(piece.text) ?? []
    inKey = key !== '' && (inKey || KEY_MARKER.test(before) || beginsKey(key))
    if (inKey) hide(piece, before.length, before.length + key.length)
    inKey ||= KEY_MARKER.test(piece.text)
  }
  return hidden
}
