// Joins what the user and an agent have changed in two copies of one settings file.
import { isDeepStrictEqual } from 'node:util'
import { isRecord, listOrEmpty, objectOrEmpty } from '#shared/base'

/** Both sides have changed the same value. */
class Contradiction extends Error {}

function joinedValue(base: unknown, own: unknown, other: unknown): unknown {
  if (isDeepStrictEqual(own, other) || isDeepStrictEqual(base, other)) return own
  if (isDeepStrictEqual(base, own)) return other
  if (isRecord(own) && isRecord(other)) {
    const before = objectOrEmpty(base)
    const keys = new Set([...Object.keys(own), ...Object.keys(other)])
    const values = [...keys].map((key) => [key, joinedValue(before[key], own[key], other[key])] as const)
    return Object.fromEntries(values.filter(([, value]) => value !== undefined))
  }
  if (!Array.isArray(own) || !Array.isArray(other)) throw new Contradiction()
  const isIn = (list: readonly unknown[], value: unknown) => list.some((each) => isDeepStrictEqual(each, value))
  const before = listOrEmpty(base)
  return [
    ...own.filter((value) => isIn(other, value) || !isIn(before, value)),
    ...other.filter((value) => !isIn(own, value) && !isIn(before, value)),
  ]
}

export const OF_AGENTS = /(?:^|\/)\.(?:claude|codex|agents|opencode)\//i
/** Rules for agents, and what Terraform has built: an agent's changes of them are for the user too. */
const OF_BOTH = /\.(?:md|tfstate(?:\.backup)?)$/i

/** The user's own settings, in which an agent may have set something for its trial. */
export const isOfUser = (path: string): boolean => !OF_AGENTS.test(path) && !OF_BOTH.test(path)

export const OF_JSON = /\.json$/i
const OF_VARIABLES = /\.env(?:$|[._-])/i
/** Also where only a part of it is set, as in `DATABASES['default']['NAME'] = …`. */
const VARIABLE = /^\s*(?:export\s+)?([\w.-]+)(?:\[[^\n=]*\])?\s*=/

/** A line, or all those of a variable whose value in quotes has several, as a private key. */
const ENTRY = /(?<![^\n])(?:[^\n=#]*=[^\S\n]*(["'`])(?:(?!\1).|(?<=\\)\1)*\1[^\S\n]*(?:#[^\n]*)?|[^\n]*)(?![^\n])/gs

/** An agent's program may write the whole file anew with other line ends, which changes no value. */
export const plainEnds = (text: string): string => text.replaceAll('\r\n', '\n')
export const withEndsOf = (like: string, text: string): string =>
  like.includes('\r\n') ? text.replaceAll('\n', '\r\n') : text

const entriesIn = (text: string): string[] => text.match(ENTRY) ?? []

const variablesIn = (text: string) =>
  new Map(entriesIn(text).flatMap((entry) => (VARIABLE.test(entry) ? [[VARIABLE.exec(entry)?.[1] ?? '', entry]] : [])))

const hasValue = (entry = '') => /=["'\s]*[^"'\s]/.test(entry)

function withAdded(entries: readonly string[], added: readonly string[]): string {
  const end = entries.at(-1) === '' ? entries.length - 1 : entries.length
  return [...entries.slice(0, end), ...added, ...entries.slice(end)].join('\n')
}

/**
 * Entry by entry, so that comments and order stay as they are in `own`. So does a value that both have changed: an agent's may
 * lead to a database for its tests, which must not run on the user's.
 */
function joinedVariables(base: string, own: string, other: string): string {
  const [before, mine, theirs] = [base, own, other].map(variablesIn) as [Map<string, string>, ...Map<string, string>[]]
  const changed = new Map<string, string | undefined>()
  for (const key of new Set([...before.keys(), ...theirs!.keys()])) {
    const [old, now, wanted] = [before.get(key), mine!.get(key), theirs!.get(key)]
    if (wanted === old || wanted === now) continue
    // Where there was none it is such as a key that the agent has asked him for, with an example in its place.
    if (now !== old && (hasValue(old) || !hasValue(wanted))) continue
    changed.set(key, wanted)
  }
  const kept = entriesIn(own).flatMap((entry) => {
    const key = VARIABLE.exec(entry)?.[1] ?? ''
    if (!changed.has(key)) return entry
    // Of several values for a variable the last one counts.
    const wanted = entry === mine!.get(key) ? changed.get(key) : undefined
    return wanted ?? []
  })
  const added = [...changed].flatMap(([key, entry]) => (entry === undefined || mine!.has(key) ? [] : [entry]))
  return withAdded(kept, added)
}

/** Whether all of `text` stands in `other` too, in the same order. */
function standsIn(text: string, other: string): boolean {
  const entries = entriesIn(other)
  let next = 0
  return entriesIn(text).every((entry) => {
    next = entries.indexOf(entry, next) + 1
    return next > 0
  })
}

/** Whether all that the user has set holds in the agent's file too. */
function holdsIn(path: string, his: string, own: string): boolean {
  if (OF_JSON.test(path)) {
    // A comma after his last value changes none.
    const [all, both] = [own, his].map((other) => joinedChanges(path, '', own, other))
    return both !== undefined && both === all
  }
  const wanted = variablesIn(own)
  return standsIn(his, own) && [...variablesIn(his)].every(([key, entry]) => wanted.get(key) === entry)
}

/**
 * What of an agent's file goes to the user: not another value for what he has set. His own may stand nowhere else, and the
 * agent may have changed it for its run alone, as a port. What it has added goes to him. Where it has changed something too,
 * only in `.env` and the like the one can be told from the other, and what else he has written there stays.
 */
export function withoutOtherValues(path: string, main: string, own: string): string {
  const hasVariables = OF_VARIABLES.test(path)
  if (!hasVariables && !isOfUser(path)) return own
  const [before, after] = [plainEnds(main), plainEnds(own)]
  if (holdsIn(path, before, after)) return withEndsOf(main, after)
  if (!hasVariables) return main
  const his = variablesIn(before)
  const added = [...variablesIn(after)].flatMap(([key, entry]) => (his.has(key) ? [] : [entry]))
  return added.length > 0 ? withEndsOf(main, withAdded(entriesIn(before), added)) : main
}

/** Comments and order don't count in `.env` and the like. */
export function haveSameValues(path: string, text: string, other: string): boolean {
  const [one, another] = [plainEnds(text), plainEnds(other)]
  return one === another || (OF_VARIABLES.test(path) && isDeepStrictEqual(variablesIn(one), variablesIn(another)))
}

/** Nothing when the two contradict each other, or nobody can tell. `base`: what both began with. */
export function joinedChanges(path: string, base: string, own: string, other: string): string | undefined {
  try {
    if (OF_JSON.test(path)) {
      const values = [base || '{}', own, other].map((text) => JSON.parse(text) as unknown)
      return `${JSON.stringify(joinedValue(values[0], values[1], values[2]), null, 2)}\n`
    }
    if (!OF_VARIABLES.test(path)) return undefined
    return withEndsOf(own, joinedVariables(plainEnds(base), plainEnds(own), plainEnds(other)))
  } catch {
    return undefined
  }
}
