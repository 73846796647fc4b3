// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { takeInput } from './display.in-page.ts'
import type { HumanInput } from './messages.ts'

test('a web page gets no repeats of a key that led to it', () => {
  const post = vi.fn<(input: HumanInput) => void>()
  const field = document.body.appendChild(document.createElement('textarea'))
  takeInput(window, field, post, () => false)
  const press = (code: string, repeat = false, type = 'keydown') => {
    post.mockClear()
    field.dispatchEvent(new KeyboardEvent(type, { key: code, code, repeat, bubbles: true, cancelable: true }))
    return post.mock.calls.length
  }
  expect(press('Enter', true)).toBe(0)
  expect([press('Enter'), press('Enter', true)]).toEqual([1, 1])
  // The next key goes down before the last one is up.
  expect([press('KeyA'), press('Enter', false, 'keyup'), press('KeyA', true)]).toEqual([1, 1, 1])
  // Shift joins an arrow that is held, and the selection grows.
  expect([press('ArrowDown'), press('ShiftLeft'), press('ArrowDown', true)]).toEqual([1, 1, 1])
  dispatchEvent(new Event('blur'))
  expect(press('KeyA', true)).toBe(0)
})
