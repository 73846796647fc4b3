import { expect, test } from 'vitest'
import { decode, encode, splitSignature } from './dbus-values.ts'

test('signatures fall into whole types', () => {
  expect(splitSignature('sa{sv}(oayays)aau')).toEqual(['s', 'a{sv}', '(oayays)', 'aau'])
})

test.each([
  ['texts, numbers and flags', 'ysub', [7, 'привет', 4_000_000_000, true]],
  ['records after odd lengths', 's(yt)', ['abc', [1, 12_345_678_901]]],
  [
    'lists of pairs',
    'a{ss}u',
    [
      [
        ['a', 'b'],
        ['ключ', 'значение'],
      ],
      5,
    ],
  ],
  ['an empty list of records keeps its padding', 'ya(ss)y', [1, [], 2]],
])('%s come back as they were', (_, signature, values) => {
  expect(decode(signature, encode(signature, values))).toEqual(values)
})

test('a variant gives its value alone, bytes stay bytes', () => {
  const [value, bytes] = decode('vay', encode('vay', [['a{sv}', [['x', ['i', -5]]]], Buffer.from('abc')]))
  expect(value).toEqual([['x', -5]])
  expect(bytes).toEqual(Buffer.from('abc'))
})

test('a text loses what would end the connection', () => {
  expect(decode('s', encode('s', ['готово\0']))).toEqual(['готово'])
})
