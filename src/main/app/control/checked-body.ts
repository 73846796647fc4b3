import { isRecord } from '#shared/base'
import { AGENT_TITLES, isTerminalKind, type PaneKind } from '#shared/window/state'
import { type Answer, type Call, fault, type Route } from './types.ts'

// Bodies that go on to the page are checked first. A value of the wrong kind is refused, not replaced by a default:
// the calling program must learn what to mend.

interface Check<Value> {
  /** What is wrong with the field `name`, in words for the caller; nothing when it fits. */
  (value: unknown, name: string): string | undefined
  /** only for the compiler: the type of a value that fits */
  type?: [Value]
}
type Shape = Readonly<Record<string, Check<unknown>>>
type Fitting<Fields extends Shape> = {
  [Name in keyof Fields]?: Fields[Name] extends { type?: [infer Value] } ? Value : never
}

const need =
  <Value>(what: string, fits: (value: unknown) => value is Value): Check<Value> =>
  (value, name) =>
    fits(value) ? undefined : `поле ${name}: ожидается ${what}`

export const aText = need('текст', (value) => typeof value === 'string')
export const aFlag = need('true или false', (value) => typeof value === 'boolean')
export const aNumber = need('число', (value) => typeof value === 'number')

export const oneOf = <Choice extends string>(...choices: Choice[]): Check<Choice> =>
  need(`одно из: ${choices.join(', ')}`, (value): value is Choice => choices.some((choice) => choice === value))

/** For a field whose empty text stands for the default. */
export const orEmpty =
  <Value>(check: Check<Value>): Check<Value | ''> =>
  (value, name) =>
    value === '' ? undefined : check(value, name)

const KINDS = Object.keys(AGENT_TITLES) as PaneKind[]
export const aPaneKind = oneOf(...KINDS)
export const aTerminalKind = oneOf(...KINDS.filter(isTerminalKind))

/** Fields that the shape does not name are not looked at. */
const problemIn = (
  object: Record<string, unknown>,
  shape: Shape,
  needed: readonly PropertyKey[] = [],
  prefix = '',
): string | undefined =>
  Object.entries(shape)
    .map(([name, check]) =>
      object[name] === undefined && !needed.includes(name) ? undefined : check(object[name], prefix + name),
    )
    .find(Boolean)

/** Only the `needed` fields may not be missing. */
export const anObject =
  <Fields extends Shape, Needed extends keyof Fields = never>(
    shape: Fields,
    ...needed: Needed[]
  ): Check<Fitting<Fields> & Required<Pick<Fitting<Fields>, Needed>>> =>
  (value, name) =>
    isRecord(value) ? problemIn(value, shape, needed, `${name}.`) : `поле ${name}: ожидается объект`

export const aListOf =
  <Value>(check: Check<Value>): Check<Value[]> =>
  (value, name) =>
    Array.isArray(value)
      ? value.map((item, index) => check(item, `${name}[${index}]`)).find(Boolean)
      : `поле ${name}: ожидается список`

/**
 * Answers 400 for a body that does not fit the shape; the route gets the fields that the shape names. One that is null
 * counts as missing.
 */
export const checked =
  <Fields extends Shape>(
    shape: Fields,
    route: (call: Call, given: Fitting<Fields>) => Answer | Promise<Answer>,
  ): Route =>
  (call) => {
    const body: Record<string, unknown> = JSON.parse(JSON.stringify(call.body, (_name, value) => value ?? undefined))
    const problem = problemIn(body, shape)
    if (problem) return fault(400, problem)
    const named = Object.entries(body).filter(([name]) => Object.hasOwn(shape, name))
    return route({ ...call, body }, Object.fromEntries(named) as Fitting<Fields>)
  }
