import { objectOrEmpty, onlyObjects, onlyTexts, textOnly, textOrEmpty } from '#shared/base'
import type { ChatQuestion, PermissionDecision } from '#shared/programs/chats'
import { answerList, type Fields } from './fields.ts'

// A tool's server asks the human something by the means of MCP: the fields of a form, a consent, or a visit to a page.

/** For a field that may stay empty. */
const SKIP = 'Не указывать'
const YES = 'Да'
const BOOLEAN = new Map<unknown, string>([
  [true, YES],
  [false, 'Нет'],
])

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
  const questions = fieldsOf(schema).map(({ id, field }): ChatQuestion => {
    const labels = [...choicesOf(field).keys(), ...(required.includes(id) ? [] : [SKIP])]
    const asked = [textOnly(field.title) ?? id, textOnly(field.description)].filter(Boolean).join(': ')
    return { id, question: asked, options: labels.map((label) => ({ label })), multiSelect: field.type === 'array' }
  })
  const [first = { id: '', question: '', options: [{ label: url ? 'Готово' : YES }] }, ...others] = questions
  const question = [message, url, first.question].filter(Boolean).join('\n')
  return [{ ...first, question, header: server }, ...others]
}

function contentOf(field: Fields, answers: readonly string[]): unknown {
  const choices = choicesOf(field)
  const values = answers.filter((answer) => answer !== SKIP).map((answer) => choices.get(answer) ?? answer)
  if (field.type === 'array') return values.length > 0 ? values : undefined
  const [value] = values
  const isNumber = field.type === 'number' || field.type === 'integer'
  const number = Number(textOrEmpty(value).replace(',', '.'))
  // What is no number the server itself refuses, in its own words.
  return isNumber && value !== undefined && !Number.isNaN(number) ? number : value
}

export function elicitationResult({ behavior, answers = {} }: PermissionDecision, schema: unknown): Fields {
  if (behavior === 'deny') return { action: 'decline' }
  const content = fieldsOf(schema).map(({ id, field }) => [id, contentOf(field, answerList(answers[id]))] as const)
  return { action: 'accept', content: Object.fromEntries(content.filter(([, value]) => value !== undefined)) }
}
