import { expect, it } from 'vitest'
import { jsonPieces } from './json-pieces.ts'
import { AT_ONCE_BYTES, parseJson } from './parse-json.ts'

const LONG = 'x'.repeat(AT_ONCE_BYTES + 1)

it.each(['я', '😀', '\\', '"', '\u0001', '\\u0041\\'])(
  'cuts no %j in a long text, wherever the slices end',
  async (unit) => {
    for (let shift = 0; shift < 6; shift++) {
      const text = 'x'.repeat(AT_ONCE_BYTES - 14 + shift) + unit.repeat(20)
      const value = { text, list: [1.5, null, true, {}, [], { deep: text }], gone: undefined }
      const json = JSON.stringify(value)
      expect([...jsonPieces(value)].join('') === json).toBe(true)
      expect(JSON.stringify(await parseJson(Buffer.from(JSON.stringify(value, null, 2)))) === json).toBe(true)
    }
  },
)

it.each(['{"a":"…', '{"a":"…"', '["…",]', '["…" 1]', '{"a" "…"}', '{a:"…"}', '["…",tru]', '"…"}'])(
  'refuses the long document %s',
  (document) => expect(parseJson(Buffer.from(document.replace('…', LONG)))).rejects.toThrow(SyntaxError),
)
