import { expect, test } from 'vitest'
import { cutWords } from './texts.ts'

test.each([
  ['Почини вход', 11, 'Почини вход'],
  ['Почини вход, и выход', 14, 'Почини вход…'],
  ['Непроизносимость', 8, 'Непроиз…'],
])('the name %j has room for %i letters: %j', (text, most, expected) => {
  expect(cutWords(text, most)).toBe(expected)
})
