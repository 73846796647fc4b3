// For the records of other programs, in which any field may be missing or of another type.

import { foldSpaces } from '#shared/base'

export type Json = Record<string, unknown>

export const NO_TITLE = '(без заголовка)'
const TITLE_LENGTH = 120
/** A prompt may be megabytes long; its title is in its beginning. */
export const TITLE_SOURCE_LENGTH = 65_536

/** The same fields without those that are not known. */
export function known<T extends object>(fields: T): T {
  const kept = {} as T
  for (const name in fields) if (fields[name] !== undefined) kept[name] = fields[name]
  return kept
}

/** Nothing for a record of which no field is known. */
export const ifAnyKnown = <T extends object>(fields: T): T | undefined =>
  Object.values(fields).some((value) => value !== undefined) ? known(fields) : undefined

export const timeOrNothing = (value: unknown): number | undefined =>
  (typeof value === 'string' ? Date.parse(value) : Number.isFinite(value) && Number(value)) || undefined

export const asTitle = (text: string): string => foldSpaces(text.slice(0, TITLE_SOURCE_LENGTH)).slice(0, TITLE_LENGTH)

/** How often each kind occurred, in the order in which the kinds first did. */
export class Tally extends Map<string, number> {
  add(kind: string, count = 1): void {
    if (count > 0) this.set(kind, (this.get(kind) ?? 0) + count)
  }

  /** In the form of a report's `dropped`. */
  dropped(prefix = ''): string[] {
    return [...this].map(([kind, count]) => `${prefix}${kind}:${count}`)
  }
}
