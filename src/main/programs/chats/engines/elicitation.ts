import { objectOrEmpty, onlyObjects, onlyTexts, textOnly, textOrEmpty } from '#shared/base'
import { type ChatQuestion, NOBODY_ANSWERED, type PermissionDecision } from '#shared/programs/chats'
import { namesSecret } from '#shared/secrets'
import type { Fields } from './fields.ts'

// A tool's server asks the human something by the means of MCP: the fields of a form, a consent, or a visit to a page.

/** For a field that may stay empty. */
const SKIP = 'Не указывать'
const [YES, NO, DONE] = ['Да', 'Нет', 'Готово']
const BOOLEAN = new Map<unknown, string>([
  [true, YES],
  [false, NO],
])
/** The key of a consent's or a visit's answer, which is no field of a form. */
const CONSENT = ''
/** Whatever else he writes in its place is none. */
const AGREEMENT = /^(?:да|готово)[.!]*$/i

/** The values that the field offers, by what the human reads. */
function choicesOf(field: Fields): Map<string, unknown> {
  if (field.type === 'boolean') return new Map([...BOOLEAN].map(([value, label]) => [label, value]))
  const source = field.type === 'array' ? objectOrEmpty(field.items) : field
  const titled = onlyObjects(source.oneOf ?? source.anyOf)
  if (titled.length > 0)
    return new Map(titled.map((each) => [textOnly(each.title) ?? textOrEmpty(each.const), each.const]))
  const names = onlyTexts(source.enumNames)
  return new Map(onlyTexts(source.enum).map((value, index) => [names[index] ?? value, value]))
}

const fieldsOf = (schema: unknown) =>
  Object.entries(objectOrEmpty(objectOrEmpty(schema).properties)).map(([id, field]) => ({
    id,
    field: objectOrEmpty(field),
  }))

/** `schema`: of the form. `url`: the page that he is to visit. */
export function elicitedQuestions(server: string, message: string, schema: unknown, url = ''): ChatQuestion[] {
  const required = onlyTexts(objectOrEmpty(schema).required)
  const fields = fieldsOf(schema)
  // Of a single field, which many servers just call "value", only the message may say that it is a key.
  const about = fields.length === 1 ? message : ''
  const questions = fields.map(({ id, field }): ChatQuestion => {
    const choices = [...choicesOf(field).keys()]
    const labels = [...choices, ...(required.includes(id) ? [] : [SKIP])]
    const asked = [textOnly(field.title) ?? id, textOnly(field.description)].filter(Boolean).join(': ')
    // Which key is meant is none itself.
    const isTyped = field.type === 'string' && choices.length === 0
    const secret = isTyped && [id, asked, about].some(namesSecret) ? true : undefined
    const options = labels.map((label) => ({ label }))
    return { id, question: asked, options, multiSelect: field.type === 'array', secret }
  })
  const consent = { id: CONSENT, question: '', options: [{ label: url ? DONE : YES }, { label: NO }] }
  const [first = consent, ...others] = questions
  const question = [message, url, first.question].filter(Boolean).join('\n')
  return [{ ...first, question, header: server }, ...others]
}

const answerList = (answer: string | string[] = []): string[] => [answer].flat()

function contentOf(field: Fields, answers: readonly string[]): unknown {
  const choices = choicesOf(field)
  const values = answers.filter((answer) => answer !== SKIP).map((answer) => choices.get(answer) ?? answer)
  if (field.type === 'array') return values.length > 0 ? values : undefined
  // What he has written beside a choice is his last word.
  const value = values.at(-1)
  if (typeof value !== 'string' || (field.type !== 'number' && field.type !== 'integer')) return value
  const number = Number(value.replace(',', '.'))
  // What is no number the server itself refuses, in its own words.
  return Number.isNaN(number) ? value : number
}

export function elicitationResult(decision: PermissionDecision, schema: unknown): Fields {
  const { behavior, answers = {}, message } = decision
  // A server takes the other word for the human's decision.
  if (message === NOBODY_ANSWERED) return { action: 'cancel' }
  const agrees = answerList(answers[CONSENT]).every((answer) => AGREEMENT.test(answer))
  if (behavior === 'deny' || !agrees) return { action: 'decline' }
  const content = fieldsOf(schema).map(({ id, field }) => [id, contentOf(field, answerList(answers[id]))] as const)
  return { action: 'accept', content: Object.fromEntries(content.filter(([, value]) => value !== undefined)) }
}
