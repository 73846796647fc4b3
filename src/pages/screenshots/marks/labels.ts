import type { OcrBlock } from '#shared/screenshots'
import { findPasswords, type SecretMatch } from '#shared/secrets'

/** «Пароль», as it is read where the recogniser takes it for an English word. */
const MISREAD = /N[aа][pр][oо][nл][bь]/i

/** Whose password it is may stand before its name, but not what became of it: «Неверный пароль», "Changed password". */
const BEFORE = /^(?:ваш|новый|текущий|your|new|current|admin|root|user|database|db|wi-?fi) /i
const NAME = /^(?:\w+_)?(?:пароль|pass(?:word|phrase|wd)|pwd)(?=$| )/iu
const AFTER = /[\s:*]+$/

/** Beside it there is a button at most, or its icon. */
const VALUE = /^(\S{6,})(?: \S+)?$/
/** Other words stand there too: what people press, choose or are told. */
const DISTINCT = /\d|\p{L}[!@#$%^*]+\p{L}/u
/** Mail addresses, a shell's prompt, files and hosts. */
const NO_VALUE = /^[\w.+-]+@[\w-]+[.:]|^[\w-]+(?:\.[\w-]+)*\.[a-z]{2,6}$/i

/** Of a column in a database: below its name are those of the others. */
const TYPE_OF_COLUMN = /^(?:n?(?:var)?char|text|string|bytea)/i

// In heights of the label.
/** How far from it the next column may begin. */
const BESIDE = 20
/** How far below its middle its field may stand, and by how much the field's text may be moved in. */
const BELOW = 3.5
const INDENT = 3

/** The name of a password, if the text is nothing else. */
function nameIn(text: string): string | undefined {
  const name = text.replace(AFTER, '').replace(MISREAD, 'Пароль').replace(BEFORE, '')
  return NAME.test(name) ? name : undefined
}

/** The password that the text is, if it stands for the one that was named. */
function passwordIn(text: string, name: string): SecretMatch | undefined {
  const value = VALUE.exec(text)?.[1]
  if (!value || !DISTINCT.test(value) || NO_VALUE.test(value)) return
  const before = `${name}: `
  const found = findPasswords(before + value).find(({ start }) => start === before.length)
  return found && { ...found, start: 0, end: value.length }
}

const nearest = (blocks: readonly OcrBlock[], distance: (block: OcrBlock) => number, most: number) =>
  blocks
    .filter((block) => distance(block) > 0 && distance(block) <= most)
    .toSorted((one, other) => distance(one) - distance(other))[0]

function beside(label: OcrBlock, blocks: readonly OcrBlock[]): OcrBlock | undefined {
  const row = blocks.filter(({ y, h }) => Math.abs(y + h / 2 - label.y - label.h / 2) < label.h / 2)
  return nearest(row, ({ x }) => x - label.x - label.w, BESIDE * label.h)
}

function below(label: OcrBlock, blocks: readonly OcrBlock[]): OcrBlock | undefined {
  const column = blocks.filter(({ x }) => Math.abs(x - label.x) <= INDENT * label.h)
  return nearest(column, ({ y }) => y - label.y - label.h / 2, BELOW * label.h)
}

/** «Пароль Qwerty2024»: a column that is too near, or a message. */
function behind(text: string): SecretMatch | undefined {
  const start = text.indexOf(' ') + 1
  const name = nameIn(text.slice(0, start))
  const password = name && passwordIn(text.slice(start), name)
  return password ? { ...password, start, end: start + password.end } : undefined
}

/**
 * Passwords in each of the lines that only the layout tells: their names stand in another column, in the line above, or
 * before them without a colon.
 */
export function labelledPasswords(blocks: readonly OcrBlock[]): SecretMatch[][] {
  const found = blocks.map(({ text }) => [behind(text)].filter((password) => password !== undefined))
  for (const label of blocks) {
    const name = nameIn(label.text)
    if (!name) continue
    const note = (block: OcrBlock | undefined): boolean => {
      const password = block && passwordIn(block.text, name)
      if (password) found[blocks.indexOf(block)]!.push(password)
      return password !== undefined
    }
    const next = beside(label, blocks)
    if (note(next) || (next && TYPE_OF_COLUMN.test(next.text))) continue
    // A table has one in each row.
    let last = below(label, blocks)
    while (note(last)) last = below(last!, blocks)
  }
  return found
}
