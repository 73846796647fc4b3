// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import type { PaneCore } from './core.ts'
import { watchTextField } from './text-field.ts'

test('a letter comes from its key alone, however long the page is busy with it, and a text without keys as a whole', () => {
  const host = document.createElement('div')
  const textarea = host.appendChild(document.createElement('textarea'))
  const insertText = vi.fn()
  let sentAt = Number.NEGATIVE_INFINITY
  let sends = false
  // As the widget does with a letter of an input method.
  const send = () => {
    if (sends) sentAt = performance.now()
  }
  textarea.addEventListener('input', send, { capture: true })
  watchTextField({
    host,
    signal: new AbortController().signal,
    widget: { term: { textarea } },
    debug() {},
    onEnd() {},
    // The key was too long ago to be remembered.
    input: { isEcho: (_text: string, since: number) => sentAt >= since },
    clipboard: { isOwnPaste: () => false, insertText },
  } as unknown as PaneCore)
  const put = (text: string) => {
    textarea.value = text
    textarea.dispatchEvent(new InputEvent('input', { data: text, inputType: 'insertText' }))
  }
  textarea.dispatchEvent(new KeyboardEvent('keypress', { key: 'p' }))
  put('p')
  expect(insertText).not.toHaveBeenCalled()
  put('p')
  put('привет')
  sends = true
  put('п')
  expect(insertText.mock.calls).toEqual([['p'], ['привет']])
})
