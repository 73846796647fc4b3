// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { focusPage } from './focus-page.ts'

test('a hidden page is asked for the keyboard unless a field has taken it meanwhile', () => {
  vi.useFakeTimers()
  const browserFocusPage = vi.fn()
  fakeBridge({ browserFocusPage })
  document.body.innerHTML = '<input>'

  focusPage('b', null)
  document.querySelector('input')?.focus()
  vi.runAllTimers()
  expect(browserFocusPage).not.toHaveBeenCalled()

  document.querySelector('input')?.blur()
  focusPage('b', null)
  vi.runAllTimers()
  expect(browserFocusPage).toHaveBeenCalledWith('b')
  vi.useRealTimers()
})

test('what is typed for a page that comes back into sight waits for it, and goes nowhere once the user has left', () => {
  vi.useFakeTimers()
  fakeBridge({ browserFocusPage: vi.fn() })
  document.body.innerHTML = '<div id="pane"><div class="browser-hole"></div></div><input>'
  const pane = document.querySelector('#pane')
  const page = document.createElement('iframe')
  const field = document.createElement('textarea')
  Object.defineProperty(page, 'contentDocument', { value: { activeElement: field } })
  const typed: unknown[] = []
  field.addEventListener('beforeinput', (event) => typed.push((event as InputEvent).data))
  let over: Element | null = null
  document.elementFromPoint = () => over
  const type = (text: string) => {
    for (const letter of text) focusPage('b', pane, letter)
  }

  type('как')
  vi.advanceTimersByTime(50)
  expect(typed).toEqual([])
  over = page
  vi.advanceTimersByTime(50)
  expect(typed).toEqual(['как'])

  over = null
  type('мимо')
  document.querySelector('input')?.focus()
  vi.advanceTimersByTime(50)
  over = page
  vi.runAllTimers()
  type('!')
  expect(typed).toEqual(['как', '!'])
  vi.useRealTimers()
})
