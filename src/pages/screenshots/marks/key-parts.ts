import type { SecretMatch } from '#shared/secrets'

/** Letters and digits of either alphabet, and the signs that some of them are taken for. */
const PIECE = /[\p{L}\d$@!|£€§&]+/gu
const WORD_OR_NUMBER = /^(?:\p{Lu}?\p{Ll}*|\p{Lu}+|\d{1,4})$/u
/** Digits of a hash, with the letters that they are taken for. */
const HASH_DIGIT = /[\da-foOlIiSsZzBDgtG$&§|!€£авсезьтбо]/g
/** The last sign of each run of small letters, of capitals and of anything else. */
const RUN_END = /\p{Ll}(?!\p{Ll})|\p{Lu}(?!\p{Lu})|[^\p{L}](?=\p{L}|$)/gu

const count = (text: string, of: RegExp): number => text.match(of)?.length ?? 0

/** How often the kind of letter changes: at every third letter in the wildest names, at every second one in a key. */
const disorder = (piece: string): number => (count(piece, RUN_END) - 1) / Math.max(1, piece.length - 1)

/** The name of a commit, which is no secret. */
const isHash = (piece: string): boolean => count(piece, HASH_DIGIT) >= piece.length * 0.9

/** As in `routerKey: HostingFamilyDeps`, or in "PASS: TestLoginForm2". */
const NAME_IN_CODE = /^\p{Lu}?\p{Ll}+\d?(?:\p{Lu}\p{Ll}+)+\d?$/u

/** Whether a word is too long and disordered to be written by hand. */
export function isKeyLike(piece: string): boolean {
  const numbers = count(piece, /\d+/g)
  // Without a digit it may be "getElementById".
  if (piece.length < (numbers > 0 ? 12 : 24) || isHash(piece) || NAME_IN_CODE.test(piece)) return false
  return disorder(piece) >= (numbers >= 3 ? 0.36 : 0.42) || (piece.length >= 16 && numbers >= 4)
}

/** What stands before a secret, or begins it, and how long that is at least: «токен OAuth2» is none. */
const LABELS = [
  { least: 4, label: /(?:pass(?:word|wd)?|secret|token|key|bearer|live|proj)["']?\s?[\s:=_-]\s?["']?$/i },
  { least: 8, label: /(?:пароль|токен|ключ)["']?\s?[\s:=-]\s?["']?$/i },
]
const LABEL_LENGTH = 16

/** After a label less is enough, but "token GitHub" is none. */
const isLabelled = (piece: string, before: string): boolean =>
  (/\d/.test(piece) || piece.length >= 12) &&
  disorder(piece) >= 0.3 &&
  !NAME_IN_CODE.test(piece) &&
  LABELS.some(({ least, label }) => piece.length >= least && label.test(before.slice(-LABEL_LENGTH)))

/** How much of the line's beginning looks like the rest of a key. */
function restLength(line: string): number {
  const [word = ''] = line.split(/[\s@:,;"'(){}<>]/, 1)
  const letters = word.replace(/[^\p{L}\d]/gu, '')
  return letters.length >= 5 && !isHash(letters) && disorder(letters) > 0.4 ? word.length : 0
}

/** What parts two pieces of one key: signs of its own, or the blanks that the recogniser sees in it. */
const GAP = /^[^\p{L}\d,;"'(){}<>]{1,3}$/u

type Place = Pick<SecretMatch, 'start' | 'end'>

const meet = (one: Place, other: Place): boolean => one.start < other.end && one.end > other.start

/** A password behind its name in which the recogniser sees a blank. */
function isParted(line: string, left: Place, right: Place): boolean {
  const parts = [left, right].map(({ start, end }) => line.slice(start, end))
  return (
    line.slice(left.end, right.start) === ' ' &&
    // As in `key = new Uint8Array()`, or signs between names.
    !/^\p{Ll}{2,}$/u.test(parts[0]!) &&
    parts.every((part) => /[\p{L}\d]/u.test(part)) &&
    isLabelled(parts.join(''), line.slice(0, left.start))
  )
}

const UNKNOWN = { id: 'key-like', title: 'похоже на ключ' }

/**
 * Keys that fit no vendor's pattern, because a sign of them was lost or read as a blank, and what was torn from the
 * `known` secrets of the line. `afterKey`: a line shortly before ended with a key.
 */
export function keyParts(line: string, known: readonly SecretMatch[], afterKey: boolean): SecretMatch[] {
  const rest = afterKey ? restLength(line) : 0
  const pieces = [...line.matchAll(PIECE)].map(({ 0: text, index: start }) => {
    const place = { start, end: start + text.length }
    const hidden = start < rest || isKeyLike(text) || isLabelled(text, line.slice(0, start))
    return { ...place, isWord: WORD_OR_NUMBER.test(text), hidden: hidden || known.some((match) => meet(match, place)) }
  })
  const areOne = (left: Place, right: Place) => GAP.test(line.slice(left.end, right.start))
  for (const [at, right] of pieces.entries()) {
    const left = pieces[at - 1]
    if (left && !right.isWord && isParted(line, left, right)) left.hidden = true
    if (left?.hidden && !right.isWord && areOne(left, right)) right.hidden = true
  }
  for (const [at, left] of [...pieces.entries()].reverse()) {
    const right = pieces[at + 1]
    if (right?.hidden && !left.isWord && areOne(left, right)) left.hidden = true
  }

  const keys: Place[] = []
  for (const { start, end } of pieces.filter(({ hidden }) => hidden)) {
    const last = keys.at(-1)
    if (last && areOne(last, { start, end })) last.end = end
    else keys.push({ start, end })
  }
  return keys.map((key) => {
    const { id, title } = known.find((match) => meet(match, key)) ?? UNKNOWN
    return { id, title, ...key, value: line.slice(key.start, key.end) }
  })
}
