import { expect, test } from 'vitest'
import { encodeFrame, NdjsonDecoder } from './ndjson.ts'

const message = { text: 'Привет\n😀', list: [1, null] }

test('a frame cut anywhere gives its value back', () => {
  const decoder = new NdjsonDecoder()
  const bytes = Buffer.from(encodeFrame(message) + encodeFrame(5))
  expect([...bytes].flatMap((byte) => decoder.push(Uint8Array.of(byte)))).toEqual([message, 5])
})

test('what is not a finished JSON line is skipped', () => {
  const decoder = new NdjsonDecoder()
  expect(decoder.push('\n  \nWarning: x\n{"a":1}\r\n{"b"')).toEqual([{ a: 1 }])
  expect(decoder.push(':2}\n{"c":3}')).toEqual([{ b: 2 }])
})

test('a line that never ends is dropped, and the next frame is read', () => {
  const decoder = new NdjsonDecoder()
  const mebibyte = 'x'.repeat(1024 * 1024)
  for (let sent = 0; sent < 32; sent++) expect(decoder.push(mebibyte)).toEqual([])
  decoder.push('one more')
  expect(decoder.push('[1]\n[2]\n')).toEqual([[1], [2]]) // the remainder stands alone once the rest is gone
})
