import { type Form, objectOnly, objectOrEmpty } from '#shared/base'

// A row's parameters, said once for both sides: what the page may pass, how that is packed into the message, and the
// forms in which the handler gets it.

declare const given: unique symbol

/** A form for which the page passes another type than the handler gets. The field exists in types only. */
interface Passed<Given, Checked> extends Form<Checked> {
  readonly [given]: Given
}

/** A form may come with a rule by which the page sends something else than it was given. */
type AnyForm = Form<unknown> & { sent?(value: unknown): unknown }

/** `{ name: form }`, with one field. */
type Parameter = Record<string, AnyForm>

type FormOf<P> = P[keyof P]
type GivenTo<F> = F extends { [given]: infer Given } ? Given : Exclude<CheckedBy<F>, undefined>
type CheckedBy<F> = F extends Form<infer Checked> ? Checked : never

/** Parameters at the end that take undefined may be left out. */
type GivenList<Ps> = Ps extends [infer First, ...infer Rest] ? Before<GivenTo<FormOf<First>>, GivenList<Rest>> : []
type Before<Given, Rest extends unknown[]> = [undefined, []] extends [Given, Rest]
  ? [Given?, ...Rest]
  : [Given, ...Rest]

export interface Arguments<Given = unknown, Checked = unknown> {
  /** In the page: from the arguments of a call to those of the message. */
  pack(given: unknown[]): unknown[]
  /** In the main process: from the arguments of the message to those of the handler. */
  check(sent: unknown[]): unknown[]
  /** Exists in types only. */
  readonly types?: { given: Given; checked: Checked }
}

const unchanged = (value: unknown) => value

/** The page passes a `Given`; the handler hands it unchanged to a service that checks it. */
export const passedOn = <Given>() => unchanged as Passed<Given, unknown>

/** The page passes a `Given`; the handler gets an object whose fields a service checks. */
export const objectOf = <Given>() => objectOrEmpty as Passed<Given, Record<string, unknown>>

/** The page may leave the argument out. */
export const optional = <F extends AnyForm>(form: F) => form as AnyForm as Passed<GivenTo<F> | undefined, CheckedBy<F>>

const sentAs = <F extends AnyForm>(form: F, sent: (value: unknown) => unknown) =>
  optional(Object.assign((value: unknown) => form(value), { sent }) as AnyForm as F)

/** The page sends the fallback for an argument that was left out. */
export const absentAs = <F extends AnyForm>(fallback: unknown, form: F) =>
  sentAs(form, (value) => (value === undefined ? fallback : value))

/** The page sends the fallback also for null. */
export const missingAs = <F extends AnyForm>(fallback: unknown, form: F) => sentAs(form, (value) => value ?? fallback)

export const exactlyTrue = <F extends AnyForm>(form: F) => sentAs(form, (value) => value === true)

export const emptyAsAbsent = <F extends AnyForm>(form: F) => sentAs(form, (value) => value || undefined)

const sentOf = (form: AnyForm, value: unknown) => (form.sent ? form.sent(value) : value)

/** Positional arguments. What the page passes beyond them (the event of a click, say) stays in the page. */
export function list<Ps extends Parameter[]>(...parameters: Ps) {
  const forms = parameters.flatMap((parameter) => Object.values(parameter))
  return {
    pack(given) {
      const sent = forms.map((form, i) => sentOf(form, given[i]))
      while (sent.length > 0 && sent.at(-1) === undefined) sent.pop()
      return sent
    },
    check: (sent) => forms.map((form, i) => form(sent[i])),
  } satisfies Arguments as Arguments<GivenList<Ps>, { [I in keyof Ps]: CheckedBy<FormOf<Ps[I]>> }>
}

/** Gathered into one object, which the handler gets; what was left out has no field in the message. */
export function record<Ps extends Parameter[]>(...parameters: Ps) {
  const forms = parameters.flatMap((parameter) => Object.entries(parameter))
  // Plain loops: every keystroke comes this way.
  return {
    pack(given) {
      const sent: Record<string, unknown> = {}
      let i = 0
      for (const [name, form] of forms) {
        const value = sentOf(form, given[i++])
        if (value !== undefined) sent[name] = value
      }
      return [sent]
    },
    check([sent]) {
      const given = objectOrEmpty(sent)
      const checked: Record<string, unknown> = {}
      for (const [name, form] of forms) checked[name] = form(given[name])
      return [checked]
    },
  } satisfies Arguments as Arguments<GivenList<Ps>, [{ [P in Ps[number] as keyof P]: CheckedBy<FormOf<P>> }]>
}

/** A `record` with the fields of an optional last argument copied in. */
export function recordWithOptions<Given extends unknown[], Checked, Forms extends Record<string, AnyForm>>(
  gathered: Arguments<Given, [Checked]>,
  forms: Forms,
) {
  const options = record(forms)
  return {
    // Of the arguments, only the options are an object.
    pack: (given) => [Object.assign({}, objectOnly(given.at(-1)), ...gathered.pack(given))],
    check: (sent) => [Object.assign({}, ...options.check(sent), ...gathered.check(sent))],
  } satisfies Arguments as Arguments<
    [...Given, options?: { [Name in keyof Forms]?: GivenTo<Forms[Name]> }],
    [Checked & { [Name in keyof Forms]: CheckedBy<Forms[Name]> }]
  >
}

/** Like `record`, but sends nothing for an argument that was left out: that is not the same as an empty list. */
export function recordIfGiven<P extends Parameter>(parameter: P) {
  const gathered = record(parameter)
  const pack = (given: unknown[]) => (given[0] === undefined || given[0] === null ? [] : gathered.pack(given))
  return { ...gathered, pack } as typeof gathered
}
