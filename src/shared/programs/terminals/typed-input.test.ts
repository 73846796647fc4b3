import { expect, test } from 'vitest'
import { isTypedByHuman } from './typed-input.ts'

test.each([
  ['the version', '\x1bP>|xterm.js(6.0.0)\x1b\\', false],
  ['device attributes', '\x1b[?1;2c\x1b[>0;276;0c', false],
  ['a colour', '\x1b]11;rgb:0000/0000/0000\x1b\\', false],
  ['the cursor position', '\x1b[12;1R', false],
  ['a mode', '\x1b[?2026;2$y', false],
  ['a key behind a reply', '\x1b[?1;2ca', true],
  ['Esc', '\x1b', true],
  ['Ctrl+Right', '\x1b[1;5C', true],
  ['Delete', '\x1b[3~', true],
])('%s: %j is typed by the human: %s', (_what, data, typed) => {
  expect(isTypedByHuman(data)).toBe(typed)
})
