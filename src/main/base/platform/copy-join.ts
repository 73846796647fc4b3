// How a stored file of one profile joins that of another: what only one of them has stays, what both have and what
// differs is for the user to decide.
import { isRecord, isTextList } from '#shared/base'
import type { JsonObject } from './json-object.ts'

export interface Joining {
  /** Keys with lists or tables, which join entry by entry. The empty key: the file itself is one. */
  lists: readonly string[]
  /** Keys whose value is one choice, with the words that the user knows it by. */
  choices?: Readonly<Record<string, string>>
  /** Nothing but the lists is taken over. */
  listsOnly?: true
  /** What makes two entries the same thing, where that isn't their id. */
  keyOf?(entry: JsonObject): string | undefined
  /** Tells a file that can be used. One bad entry would take all others of the joined file along. */
  isWhole?(file: unknown): boolean
  /** Opens a secret, which looks different each time it is sealed. Nothing for any other text. */
  open?(sealed: string): string | undefined
}

export interface Joined {
  value: unknown
  /** By name, what both sides have and what differs. */
  collisions: string[]
}

type Entries = Map<string, unknown>

/** Joined all the same, they would be of no use to either version. */
const OTHER_FORM = 'профили сохранены разными версиями программы, поэтому ничего не перенесено'

/** When something was made or used, and on which port it runs, does not make it another thing. */
const INCIDENTAL = /^(created|updated|used|lastUsed|installed)At$|^(lastUpdated|timesUsed|localPort)$/
const meaning = (value: unknown, open?: Joining['open']): string =>
  JSON.stringify(value, (key, inner: unknown) => {
    if (INCIDENTAL.test(key)) return undefined
    if (typeof inner === 'string') return open?.(inner) ?? inner
    return isRecord(inner) ? Object.fromEntries(Object.entries(inner).sort(([a], [b]) => (a < b ? -1 : 1))) : inner
  })

const isEmpty = (value: unknown): boolean => value === undefined || value === null || value === ''

function nameOf(entry: unknown, key: string): string {
  const { title, name, username, origin } = isRecord(entry) ? entry : {}
  const named = [title, name, username && origin ? `${username} (${origin})` : origin]
  return String(named.find((each) => typeof each === 'string' && each) ?? key)
}

/** `replace`: of what differs, the source's counts; otherwise the target's stays. */
export function joinFiles(target: unknown, source: unknown, rules: Joining, replace: boolean): Joined {
  const collisions: string[] = []

  const keyOf = (entry: unknown): string => {
    if (!isRecord(entry)) return JSON.stringify(entry)
    const key = rules.keyOf?.(entry) ?? entry.id ?? entry.paneId
    return typeof key === 'string' && key ? key : meaning(entry)
  }
  const entriesOf = (value: unknown): Entries =>
    new Map(
      Array.isArray(value) ? value.map((entry) => [keyOf(entry), entry]) : isRecord(value) ? Object.entries(value) : [],
    )
  const settle = (own: unknown, other: unknown, name: string): unknown => {
    if (meaning(own, rules.open) === meaning(other, rules.open)) return own
    // When a pane was used: the last time counts.
    if (typeof own === 'number' && typeof other === 'number') return Math.max(own, other)
    if (isTextList(own) && isTextList(other)) return [...new Set([...own, ...other])]
    collisions.push(name)
    return replace ? other : own
  }
  const joinLists = (own: unknown, other: unknown): unknown => {
    if (isEmpty(other)) return own
    if (!isEmpty(own) && Array.isArray(own) !== Array.isArray(other)) throw new Error(OTHER_FORM)
    const joined = entriesOf(own)
    for (const [key, entry] of entriesOf(other)) {
      joined.set(key, joined.has(key) ? settle(joined.get(key), entry, nameOf(entry, key)) : entry)
    }
    return Array.isArray(other) ? [...joined.values()] : Object.fromEntries(joined)
  }

  if (rules.lists.includes('')) return { value: joinLists(target, source), collisions }
  const value: JsonObject = isRecord(target) ? { ...target } : {}
  for (const [key, other] of Object.entries(isRecord(source) ? source : {})) {
    const own = value[key]
    const choice = rules.choices?.[key]
    if (rules.lists.includes(key)) value[key] = joinLists(own, other)
    else if (rules.listsOnly) continue
    else if (isEmpty(own)) value[key] = other
    else if (choice) value[key] = settle(own, other, choice)
  }
  return { value, collisions }
}
