import { expect, test } from 'vitest'
import { keyOfAccelerator } from './x11-accelerator.ts'

test.each([
  ['CommandOrControl+Shift+4', 13, 0b101],
  ['Alt+Shift+4', 13, 0b1001],
  ['Super+Up', 111, 0b1000000],
  ['Esc', 9, 0],
  ['PrintScreen', 107, 0],
  ['CommandOrControl+numdec', 91, 0b100],
  ['Alt+Num+', 86, 0b1000],
  ['F12', 96, 0],
  ['Ctrl+M', 58, 0b100],
  ['Return', 36, 0],
])('%s is the key %i with the modifiers %i', (accelerator, code, modifiers) => {
  expect(keyOfAccelerator(accelerator)).toEqual({ code, modifiers })
})

test.each(['', 'Alt+Shift', 'MouseBack', 'Ctrl+Ё'])('"%s" is no key of a keyboard', (accelerator) => {
  expect(keyOfAccelerator(accelerator)).toBeUndefined()
})
