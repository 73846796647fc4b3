import { expect, test } from 'vitest'
import { NOBODY_ANSWERED, REFUSED } from '#shared/programs/chats'
import { elicitationResult, elicitedQuestions } from './elicitation.ts'

const schema = {
  required: ['size', 'count', 'tags', 'months'],
  properties: {
    size: { type: 'string', title: 'Размер', enum: ['s', 'm'], enumNames: ['Малый', 'Средний'] },
    count: { type: 'integer', description: 'сколько штук' },
    tags: { type: 'array', items: { anyOf: [{ const: 'a', title: 'Срочно' }, { const: 'b' }] } },
    months: {
      type: 'integer',
      oneOf: [
        { const: 0, title: 'Сразу' },
        { const: 12, title: 'Год' },
      ],
    },
    gift: { type: 'boolean' },
    note: { type: 'string' },
    api_key: { type: 'string' },
  },
}

test('a form becomes questions, of which the optional ones may stay open', () => {
  const questions = elicitedQuestions('shop', 'Уточните заказ', schema)
  expect(questions.map(({ question, options }) => [question, options.map(({ label }) => label).join()])).toEqual([
    ['Уточните заказ\nРазмер', 'Малый,Средний'],
    ['count: сколько штук', ''],
    ['tags', 'Срочно,b'],
    ['months', 'Сразу,Год'],
    ['gift', 'Да,Нет,Не указывать'],
    ['note', 'Не указывать'],
    ['api_key', 'Не указывать'],
  ])
  expect(questions.flatMap(({ id, secret }) => (secret ? id : []))).toEqual(['api_key'])
})

test.each([
  ['Enter your API key', ['value'], ['value']],
  ['Введите ключ доступа', ['value'], ['value']],
  ['Введите API-ключ', ['value'], ['value']],
  ['Enter your AWS access key', ['value'], ['value']],
  ['Введите секретный ключ', ['value'], ['value']],
  ['Enter the issue key', ['value'], []],
  ['Как назвать ветку?', ['value'], []],
  ['Введите имя и пароль', ['name', 'password'], ['password']],
])('of the answers to "%s" in the fields %j these stay secret: %j', (message, names, secret) => {
  const properties = Object.fromEntries(names.map((name) => [name, { type: 'string' }]))
  const questions = elicitedQuestions('shop', message, { properties })
  expect(questions.flatMap((question) => (question.secret ? question.id : []))).toEqual(secret)
})

test('the choice between keys is no secret: the chat remembers it', () => {
  const properties = { value: { type: 'string', enum: ['prod', 'staging'] } }
  const [question] = elicitedQuestions('shop', 'Which API key shall I renew?', { properties })
  expect(question?.secret).toBeUndefined()
})

test('what asks for no more than a consent or a visit can be answered, too', () => {
  const [consent] = elicitedQuestions('shop', 'Точно?', { properties: {} })
  const [visit] = elicitedQuestions('shop', 'Войдите', undefined, 'https://a.b/c')
  expect([consent?.options, visit?.question]).toEqual([[{ label: 'Да' }, { label: 'Нет' }], 'Войдите\nhttps://a.b/c'])
  expect(elicitationResult({ behavior: 'allow', answers: { '': 'Да' } }, undefined)).toEqual({
    action: 'accept',
    content: {},
  })
})

test.each([
  [
    { size: 'Средний', count: '2', tags: ['Срочно', 'b'], months: 'Год', gift: 'Нет', note: 'Не указывать' },
    { size: 'm', count: 2, tags: ['a', 'b'], months: 12, gift: false },
  ],
  [
    { size: ['Малый', 'а лучше средний'], count: 'много', tags: 'b', gift: 'Не указывать', note: 'до пяти' },
    { size: 'а лучше средний', count: 'много', tags: ['b'], note: 'до пяти' },
  ],
])('%j are answers of the types that the server has asked for', (answers, content) => {
  expect(elicitationResult({ behavior: 'allow', answers }, schema)).toEqual({ action: 'accept', content })
})

test.each([
  ['passed over', undefined, 'decline'],
  ['refused', REFUSED, 'decline'],
  ['never seen', NOBODY_ANSWERED, 'cancel'],
])('a question that was %s is answered so', (_how, message, action) => {
  expect(elicitationResult({ behavior: 'deny', message }, schema)).toEqual({ action })
})

test.each(['Нет', 'нет, не надо', ['Да', 'но не сегодня']])('%j is no consent', (answer) => {
  expect(elicitationResult({ behavior: 'allow', answers: { '': answer } }, {})).toEqual({ action: 'decline' })
})
