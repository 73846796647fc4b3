import { expect, test } from 'vitest'
import { difference, formOf, plainLines } from './text-form.ts'

test.each([
  ['a\nb\n', 'a\nb\n'],
  ['\uFEFFa\r\nb\r\n', '\uFEFFa\r\nb\r\n'],
  ['a\r\nb\nc', 'a\nb\nc'],
  ['a\r\nb\rc', 'a\nb\nc'],
])('%j comes back from the editor as %j', (text, saved) => {
  const { mark, lineBreak } = formOf(text)
  expect(mark + plainLines(text).replaceAll('\n', lineBreak)).toBe(saved)
})

test.each([
  ['one two three', 'one 2 three', { from: 4, to: 7, insert: '2' }],
  ['aa', 'aaa', { from: 2, to: 2, insert: 'a' }],
  ['aba', 'a', { from: 1, to: 3, insert: '' }],
])('"%s" becomes "%s" by the smallest change', (before, after, change) => {
  expect(difference(before, after)).toEqual(change)
})
