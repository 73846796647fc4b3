import { isRecord } from '#shared/base'
import { AGENT_TITLES, type AgentKind, isTerminalKind } from '#shared/window/state'
import { fault, type Route } from './types.ts'

// Bodies that go on to the page are checked first. A value of the wrong kind is refused, not replaced by a default:
// the calling program must learn what to mend.

/** What is wrong with the field `name`, in words for the caller; nothing when it fits. */
type Check = (value: unknown, name: string) => string | undefined
type Shape = Readonly<Record<string, Check>>

const need =
  (what: string, fits: (value: unknown) => boolean): Check =>
  (value, name) =>
    fits(value) ? undefined : `поле ${name}: ожидается ${what}`

export const aText = need('текст', (value) => typeof value === 'string')
export const aFlag = need('true или false', (value) => typeof value === 'boolean')
export const aNumber = need('число', (value) => typeof value === 'number')

export const oneOf = (...choices: string[]): Check =>
  need(`одно из: ${choices.join(', ')}`, (value) => choices.some((choice) => choice === value))

/** For a field whose empty text stands for the default. */
export const orEmpty =
  (check: Check): Check =>
  (value, name) =>
    value === '' ? undefined : check(value, name)

const KINDS = Object.keys(AGENT_TITLES) as AgentKind[]
export const aPaneKind = oneOf(...KINDS)
export const aTerminalKind = oneOf(...KINDS.filter(isTerminalKind))

/** Every field may be missing; those that the shape does not name are not looked at. */
const problemIn = (object: Record<string, unknown>, shape: Shape, prefix = ''): string | undefined =>
  Object.entries(shape)
    .map(([name, check]) => (object[name] === undefined ? undefined : check(object[name], prefix + name)))
    .find(Boolean)

export const anObject =
  (shape: Shape): Check =>
  (value, name) =>
    isRecord(value) ? problemIn(value, shape, `${name}.`) : `поле ${name}: ожидается объект`

export const aListOf =
  (check: Check): Check =>
  (value, name) =>
    Array.isArray(value)
      ? value.map((item, index) => check(item, `${name}[${index}]`)).find(Boolean)
      : `поле ${name}: ожидается список`

/** Answers 400 for a body that does not fit the shape. A field that is null counts as missing, for the route too. */
export const checked =
  (shape: Shape, route: Route): Route =>
  (call) => {
    const body: Record<string, unknown> = JSON.parse(JSON.stringify(call.body, (_name, value) => value ?? undefined))
    const problem = problemIn(body, shape)
    return problem ? fault(400, problem) : route({ ...call, body })
  }
