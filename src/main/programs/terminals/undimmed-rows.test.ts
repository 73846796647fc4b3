import { expect, test } from 'vitest'
import { createEmulator, undimmedRows } from './emulator.ts'

test.each([
  ['a hint', '❯ \x1b[2mTry this\x1b[22m', '❯'],
  ['a hint under the cursor', '❯ \x1b[7mT\x1b[27;2mry this\x1b[22m', '❯'],
  ['a draft under the cursor', '❯ \x1b[7ma\x1b[27m', '❯ a'],
  ['a draft with its completion', '❯ 日本 \x1b[2mhint\x1b[22m x', '❯ 日本      x'],
])('%s', (_what, output, row) => {
  const { term, parse } = createEmulator({ cols: 20, rows: 2, scrollback: 0 })
  parse(output)
  expect(undimmedRows(term)).toEqual([row, ''])
})
