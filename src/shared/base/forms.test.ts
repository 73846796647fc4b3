import { expect, test } from 'vitest'
import {
  countUpTo,
  type Form,
  fields,
  flag,
  idOrNothing,
  numberOr,
  oneOf,
  onlyTexts,
  paneId,
  path,
  pathText,
  text,
  textOnly,
  textOrEmpty,
  texts,
  wholeNumber,
} from './forms.ts'

test.each<[name: string, form: Form<unknown>, given: unknown[], checked: unknown[]]>([
  ['text', text, [null, undefined, 0, 'a', { toString: 5 }], ['', '', '0', 'a', '']],
  ['pathText', pathText, ['/a', 'x'.repeat(40_000)], ['/a', '']],
  ['textOrEmpty', textOrEmpty, [5, {}, 'a'], ['', '', 'a']],
  ['idOrNothing', idOrNothing, ['', 5, 'x'], [undefined, undefined, 'x']],
  ['numberOr', numberOr(30), ['x', 0, '7'], [30, 30, 7]],
  ['wholeNumber', wholeNumber, [-3, '2.9', {}, { toString: 5 }], [0, 2, 0, 0]],
  ['countUpTo', countUpTo(100), [0, -1, 2.5, '80', 80, 1e9], [undefined, undefined, undefined, undefined, 80, 100]],
  ['flag', flag, ['yes', 1, true], [false, false, true]],
  ['oneOf', oneOf(['a', 'b'], 'a'), ['b', 'c'], ['b', 'a']],
  ['texts', texts, ['a', ['a', 1]], [[], ['a', '1']]],
  ['onlyTexts', onlyTexts, [['a', 1, null, 'b']], [['a', 'b']]],
])('%s gives a value of another kind its default', (_, form, given, checked) => {
  expect(given.map((value) => form(value))).toEqual(checked)
})

test.each(['../../canary', '..', 'a/b', 'a\\b', 'C:x', 'a\0', 't1\n', 'x'.repeat(65), 7, ['t1']])(
  '%j is no pane id',
  (value) => expect(paneId(value)).toBe(''),
)

test('the ids that the application issues are pane ids', () => {
  const id = crypto.randomUUID()
  expect(paneId(id)).toBe(id)
})

test('an object keeps only the fields that have a form', () => {
  const form = fields<{ name: string; emoji?: string }>({ name: text, emoji: textOnly })
  expect(form({ name: 5, emoji: 5, admin: true })).toStrictEqual({ name: '5' })
  expect(form(null)).toStrictEqual({ name: '' })
})

test.each([
  [' ', 'пустой путь'],
  ['x'.repeat(40_000), 'путь слишком длинный'],
])('an impossible path %# fails and names its role', (given, reason) => {
  expect(() => path('root')(given)).toThrow(`root: ${reason}`)
})
