import { expect, test } from 'vitest'
import { keyStroke } from './keys.ts'

test.each([
  ['Enter', 0, { key: 'Enter', code: 'Enter', text: '\r', modifiers: 0 }],
  ['esc', 0, { key: 'Escape', text: undefined }],
  ['Space', 0, { key: ' ', code: 'Space', text: ' ' }],
  ['a', 0, { key: 'a', code: 'KeyA', text: 'a', windowsVirtualKeyCode: 65 }],
  ['a', 8, { key: 'A', text: 'A', modifiers: 8 }],
  ['Control+A', 0, { key: 'A', code: 'KeyA', text: undefined, modifiers: 2 }],
  ['Shift+Tab', 2, { key: 'Tab', modifiers: 10 }],
  ['+', 0, { key: '+', text: '+' }],
  ['Ctrl++', 0, { key: '+', modifiers: 2 }],
  ['ы', 0, { key: 'ы', code: '', text: 'ы' }],
])('the key %s with %i', (wanted, modifiers, stroke) => {
  expect(keyStroke(wanted, modifiers)).toMatchObject(stroke)
})

test.each([
  ['', 0],
  ['Hyper+A', 0],
  ['F13', 0],
  ['ab', 0],
  ['a', 99],
  ['constructor+a', 0],
])('there is no key %j with %i', (wanted, modifiers) => {
  expect(() => keyStroke(wanted, modifiers)).toThrow('нет клавиши')
})
