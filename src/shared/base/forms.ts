// The forms that a value takes when it comes in from a page, a file or another program. They are lenient: a value of
// another kind becomes the form's default. Only `path` throws.

import { isRecord, parsedOrNothing } from './unknown.ts'

/** Turns whatever came in into a value of a known type. */
export type Form<Checked> = (value: unknown) => Checked

/** Anything, converted; null and undefined give the empty text. */
export const text = (value: unknown): string => {
  try {
    return String(value ?? '')
  } catch {
    return '' // an object whose field "toString" is no function
  }
}

export const trimmed = (value: unknown): string => text(value).trim()

/** A text as it is; nothing else is converted. */
export const textOnly = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)

/** A text as it is; anything else gives the empty text. */
export const textOrEmpty = (value: unknown): string => textOnly(value) ?? ''

export const idOrNothing = (value: unknown): string | undefined => textOnly(value) || undefined

/** Pane ids become names of files, so they hold no dot, slash or other character that means something in a path. */
const PANE_ID = /^[A-Za-z0-9_-]{1,64}$/

/** Empty, which names no pane, for anything that is not a pane id. */
export const paneId = (value: unknown): string => (typeof value === 'string' && PANE_ID.test(value) ? value : '')

/** Not a number for lists and objects. */
export const number = (value: unknown): number => (typeof value === 'object' ? Number.NaN : Number(value))

/** A number as it is; nothing else is converted, and neither is one that is no number. */
export const numberOnly = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined

/** A list as it is; anything else gives the empty one. */
export const listOrEmpty = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** The fallback also stands for 0. */
export const numberOr =
  (fallback: number): Form<number> =>
  (value) =>
    number(value) || fallback

/** Zero and up; zero for what is no number. */
export const wholeNumber = (value: unknown): number => Math.max(0, Math.floor(number(value) || 0))

/** A whole number from 1 on, cut to `most`. */
export const countUpTo =
  (most: number): Form<number | undefined> =>
  (value) =>
    typeof value === 'number' && Number.isInteger(value) && value > 0 ? Math.min(value, most) : undefined

export const flag = (value: unknown): boolean => value === true

export const unlessFalse = (value: unknown): boolean => value !== false

export const oneOf =
  <const Choice, const Fallback>(choices: readonly Choice[], fallback: Fallback): Form<Choice | Fallback> =>
  (value) =>
    choices.find((choice) => choice === value) ?? fallback

export const bytes = (value: unknown): Uint8Array => (value instanceof Uint8Array ? value : new Uint8Array())

/** Every item converted to a text. */
export const texts = (value: unknown): string[] => (Array.isArray(value) ? value.map(text) : [])

/** Items that are not texts are dropped. */
export const onlyTexts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : []

export const objectOnly = (value: unknown): Record<string, unknown> | undefined =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined

export const objectOrEmpty = (value: unknown): Record<string, unknown> => objectOnly(value) ?? {}

/** Items that are no objects are dropped. */
export const onlyObjects = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isRecord) : []

/** The objects among lines of JSON. Some lines may be cut off, or a program's own words. */
export const recordsOfLines = (lines: string): Record<string, unknown>[] =>
  onlyObjects(lines.split('\n').map(parsedOrNothing))

/** An object with a form for each of its fields. Unknown fields are dropped, and so are those that come out undefined. */
export const fields =
  <Checked>(forms: { [Name in keyof Required<Checked>]: Form<Checked[Name]> }): Form<Checked> =>
  (value) => {
    const given = objectOrEmpty(value)
    const checked: Record<string, unknown> = {}
    for (const name in forms) {
      const field = forms[name](given[name])
      if (field !== undefined) checked[name] = field
    }
    return checked as Checked
  }

/** No system takes more characters. */
const LONGEST_PATH = 32_767

/** A text that names a file or folder; empty for one that cannot be. */
export const pathText = (value: unknown): string => {
  const named = text(value)
  return named.length > LONGEST_PATH ? '' : named
}

/** Throws for one that cannot be; `role` names the argument in the error. */
export const path =
  (role: 'root' | 'path' | 'from' | 'to'): Form<string> =>
  (value) => {
    if (typeof value !== 'string' || !value.trim()) throw new Error(`${role}: пустой путь`)
    if (value.length > LONGEST_PATH) throw new Error(`${role}: путь слишком длинный`)
    return value
  }
