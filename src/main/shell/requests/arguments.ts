// The forms that a page's arguments take at the door. None fails a request but `path`: a value of another kind
// becomes the form's default.

export const text = (value: unknown): string => String(value ?? '')

export const trimmed = (value: unknown): string => text(value).trim()

/** A text, the empty one included. */
export const textOnly = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)

export const idOrNothing = (value: unknown): string | undefined => textOnly(value) || undefined

export const shortText = (value: unknown, length = 400): string | undefined => textOnly(value)?.slice(0, length)

export const numberOr = (value: unknown, fallback: number): number => Number(value) || fallback

/** Zero and up; zero for what is no number. */
export const wholeNumber = (value: unknown): number => Math.max(0, Math.floor(Number(value) || 0))

export const flag = (value: unknown): boolean => value === true

export const flagOn = (value: unknown): boolean => value !== false

export const oneOf = <const T, F>(value: unknown, choices: readonly T[], fallback: F): T | F =>
  choices.find((choice) => choice === value) ?? fallback

export const record = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}

export const texts = (value: unknown): string[] => (Array.isArray(value) ? value.map(text) : [])

export const onlyTexts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : []

export function path(value: unknown, role: 'root' | 'path' | 'from' | 'to'): string {
  if (typeof value !== 'string' || !value.trim()) throw new Error(`${role}: пустой путь`)
  return value
}
