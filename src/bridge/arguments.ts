/** From what a page passes to what its message carries. */
export type ArgumentMapping = (given: unknown[]) => unknown[]

/** A parameter by its name; one with a rule sends something else than the page gave. */
export type Parameter = string | { name: string; sent(value: unknown): unknown }

/** The fallback only for an argument that was left out. */
export const absentAs = (name: string, fallback: unknown): Parameter => ({
  name,
  sent: (value) => (value === undefined ? fallback : value),
})

/** The fallback also for null. */
export const missingAs = (name: string, fallback: unknown): Parameter => ({
  name,
  sent: (value) => value ?? fallback,
})

export const exactlyTrue = (name: string): Parameter => ({ name, sent: (value) => value === true })

export const emptyAsAbsent = (name: string): Parameter => ({ name, sent: (value) => value || undefined })

const nameOf = (parameter: Parameter) => (typeof parameter === 'string' ? parameter : parameter.name)
const sentOf = (parameter: Parameter, value: unknown) => (typeof parameter === 'string' ? value : parameter.sent(value))

/** One after the other. What the page passes beyond them (the event of a click, say) stays in the page. */
export const list =
  (...parameters: Parameter[]): ArgumentMapping =>
  (given) => {
    const sent = parameters.map((parameter, i) => sentOf(parameter, given[i]))
    while (sent.length > 0 && sent.at(-1) === undefined) sent.pop()
    return sent
  }

/** Gathered into one record; what was left out has no field. */
export const record =
  (...parameters: Parameter[]): ArgumentMapping =>
  (given) => {
    const fields = parameters.map((parameter, i) => [nameOf(parameter), sentOf(parameter, given[i])] as const)
    return [Object.fromEntries(fields.filter(([, value]) => value !== undefined))]
  }

/** The same, with the fields of an optional last argument copied in. */
export const recordWithOptions = (...parameters: Parameter[]): ArgumentMapping => {
  const gather = record(...parameters)
  return (given) => [Object.assign({}, ...gather(given), given[parameters.length])]
}

/** No argument at all tells the main process to use what is saved; an empty list does not. */
export const recordIfGiven =
  (name: string): ArgumentMapping =>
  ([value]) =>
    value === undefined || value === null ? [] : [{ [name]: value }]
