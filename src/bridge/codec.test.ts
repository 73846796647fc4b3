import { expect, test } from 'vitest'
import { decodeValue, encodeValue } from './codec.ts'

const there = (value: unknown) => decodeValue(encodeValue(value))

test.each([
  ['a record', { a: 1, b: [true, null, 'ё~$'], c: { d: -0.5 } }],
  ['a text that begins like a marked one', '~{"$":"undefined"}'],
  ['nothing', undefined],
  ['undefined beside null', { a: undefined, b: null, c: [undefined, null] }],
  ['numbers that JSON lacks', [Number.NaN, Number.POSITIVE_INFINITY, 1]],
  ['bytes', ['pty', { data: new Uint8Array([0, 127, 128, 255]) }]],
  ['a buffer', new Uint8Array([1, 2, 3]).buffer],
  ['a record that looks like a mark', { $: 'undefined', x: undefined, in: { $: 'bytes', value: 'AA==' } }],
  ['a record that looks like a mark, alone', { $: 'undefined' }],
])('keeps %s', (_what, value) => {
  expect(there(value)).toStrictEqual(value)
})

test('long texts travel beside where they have a way of their own', () => {
  const output = '\u001b[0m'.repeat(1000)
  const value = { pane: 'p1', lines: [output, 'short', { $: output }], none: undefined }
  const beside: string[] = []
  const text = encodeValue(value, beside)
  expect(text.length).toBeLessThan(500)
  expect(beside).toEqual([output, output])
  expect(decodeValue(text, beside)).toStrictEqual(value)
})

test('plain values travel as plain JSON', () => {
  const value = { pane: 'p1', data: 'x', list: [1, null] }
  expect(encodeValue(value)).toBe(JSON.stringify(value))
})

test('bytes of a window into a larger buffer are only those of the window', () => {
  expect(there(new Uint8Array([1, 2, 3, 4]).subarray(1, 3))).toStrictEqual(new Uint8Array([2, 3]))
})

test('a field named __proto__ stays a field', () => {
  const record = there(JSON.parse('{"__proto__":{"admin":true},"x":null}')) as object
  expect(Object.keys(record)).toEqual(['__proto__', 'x'])
  const marked = decodeValue('~{"__proto__":{"admin":true},"x":{"$":"undefined"}}') as { admin?: boolean }
  expect(marked.admin).toBeUndefined()
})
