import { Ajv } from 'ajv'

const MOST_DEEP = 12
/** Patterns can take for ever to match, and references can lead outside. */
const FORBIDDEN = ['$ref', '$dynamicRef', 'pattern', 'patternProperties', 'format']

/** Each schema has a validator of its own: two may have the same `$id`. */
export const createValidator = () =>
  new Ajv({ allErrors: true, strict: false, ownProperties: true, validateFormats: false, logger: false })

function checkPart(part: unknown, depth: number) {
  if (depth > MOST_DEEP) throw new Error('Слишком глубокая схема')
  if (typeof part !== 'object' || part === null) return
  for (const [key, value] of Object.entries(part)) {
    if (FORBIDDEN.includes(key)) throw new Error('SDK v1: ссылки и регулярные выражения в схеме запрещены')
    checkPart(value, depth + 1)
  }
}

/** Fails for a JSON Schema that tools may not have. */
export function checkSchema(schema: object): void {
  checkPart(schema, 0)
  createValidator().compile(schema)
}

/** Fails with all that is wrong with a value. */
export function validateValue(schema: object, value: unknown): void {
  const validator = createValidator()
  // A schema that calls itself asynchronous would get a promise for an answer, which proves nothing.
  if (!validator.validate({ ...schema, $async: false }, value)) {
    throw new Error(`Данные не соответствуют JSON Schema: ${validator.errorsText()}`)
  }
}
