// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { takeInput } from './display.in-page.ts'
import type { HumanInput } from './messages.ts'

const { signal: unended } = new AbortController()

test('a web page gets no repeats of a key that led to it', () => {
  const post = vi.fn<(input: HumanInput) => void>()
  const field = document.body.appendChild(document.createElement('textarea'))
  takeInput(window, field, post, () => false, unended)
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

test('a click on what has just moved under the resting pointer is none', () => {
  vi.useFakeTimers()
  const post = vi.fn<(input: HumanInput) => void>()
  const noteMove = takeInput(window, document.createElement('textarea'), post, () => false, unended)
  const clickAt = (screenY: number) => {
    post.mockClear()
    for (const type of ['mousedown', 'mouseup'])
      document.body.dispatchEvent(new MouseEvent(type, { screenX: 50, screenY, bubbles: true }))
    return post.mock.calls.map(([input]) => 'mouse' in input && input.mouse.type)
  }
  const CLICK = ['mousePressed', 'mouseReleased']
  expect(clickAt(100)).toEqual(CLICK)
  noteMove()
  expect([clickAt(100), clickAt(102)]).toEqual([[], []])
  expect(clickAt(136)).toEqual(CLICK)
  noteMove()
  vi.advanceTimersByTime(1000)
  expect(clickAt(136)).toEqual(CLICK)
  // The user has closed a strip with a double click.
  dispatchEvent(new MouseEvent('pointermove', { screenX: 50, screenY: 90 }))
  noteMove()
  expect(clickAt(90)).toEqual([])
  vi.useRealTimers()
})
