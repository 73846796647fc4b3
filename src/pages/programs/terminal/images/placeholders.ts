/** Stands, with combining marks on it, for a part of a picture. */
const PLACEHOLDER = '\u2800'
const PICTURE = '1337;File='
/** Far more than the arguments of a picture take. */
const MAX_OPENING = 4096

const LEADING_MARKS = /^\p{M}+/u
const ENDS_IN_PLACEHOLDER = /\u2800\p{M}*$/u
/** A lone one within a text is a character like any other; at its end, its marks may be still to come. */
const PLACEHOLDERS = /(?:\u2800\p{M}+)+(?:\u2800$)?|\u2800$/gu
const PICTURE_START = /\x1b\]1337;File=([^\x07\x1b:]*):/g

const PICTURE_OPENS = `\x1b]${PICTURE}`

/**
 * The start of a picture's sequence at the end of a text, whose box can be blanked only once the sequence says how large
 * it is. The terminal would wait for the rest too.
 */
export function unfinishedPicture(text: string): string {
  const start = text.lastIndexOf('\x1b')
  if (start < 0) return ''
  const end = text.slice(start, start + MAX_OPENING)
  const unfinished = PICTURE_OPENS.startsWith(end) || (end.startsWith(PICTURE_OPENS) && !/[\x07:]/.test(end))
  return unfinished && start + end.length === text.length ? end : ''
}

/** Tells the terminal to note the cursor's row before a box is blanked, and to go back to it afterwards. */
const NOTE_ROW = '\x1b[?1337z'

const sizeOf = (args: string, name: string): number =>
  Number(new RegExp(`(?:^|;)${name}=(\\d{1,3})(?:;|$)`).exec(args)?.[1] ?? 0)

/** Blanks the cells under a picture whose size is given in cells; the cursor ends where it began. */
export function clearIipBox(args: string): string {
  const columns = sizeOf(args, 'width')
  const rows = sizeOf(args, 'height')
  if (columns === 0 || rows === 0) return ''
  const blank = `\x1b[${columns}X`
  return rows === 1 ? blank : `${blank}${`\x1b[1B${blank}`.repeat(rows - 1)}\x1b[${rows - 1}A`
}

function clearBox(args: string): string {
  const clear = clearIipBox(args)
  return clear && NOTE_ROW + clear + NOTE_ROW
}

export const mayHoldPictures = (text: string): boolean => text.includes(PLACEHOLDER) || text.includes(PICTURE)

export interface Rewritten {
  text: string
  /** The text ended within a run of placeholders. */
  carry: boolean
}

/** Makes placeholders move the cursor instead of covering the picture, and blanks the place of each new one. */
export function rewriteImagePlaceholders(text: string, carry: boolean): Rewritten {
  const rest = carry ? text.replace(LEADING_MARKS, '') : text
  // More marks may follow.
  if (rest === '') return { text: rest, carry }
  return {
    text: rest
      .replace(PLACEHOLDERS, (run) => `\x1b[${run.split(PLACEHOLDER).length - 1}C`)
      .replace(PICTURE_START, (start, args: string) => clearBox(args) + start),
    carry: ENDS_IN_PLACEHOLDER.test(rest),
  }
}
