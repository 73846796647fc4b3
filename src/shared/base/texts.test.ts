import { expect, test } from 'vitest'
import { cutMiddle, cutWords } from './texts.ts'

test.each([
  ['Почини вход', 11, 'Почини вход'],
  ['Почини вход, и выход', 14, 'Почини вход…'],
  ['Непроизносимость', 8, 'Непроиз…'],
])('the name %j has room for %i letters: %j', (text, most, expected) => {
  expect(cutWords(text, most)).toBe(expected)
})

test.each([200, 201, 202, 203])('a text that loses its middle for %i characters holds no half of one', (limit) => {
  expect(cutMiddle('😀'.repeat(200), limit).isWellFormed()).toBe(true)
})
