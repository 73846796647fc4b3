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
