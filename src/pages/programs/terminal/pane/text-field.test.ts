// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import type { PaneCore } from './core.ts'
import { watchTextField } from './text-field.ts'

test('a letter comes from its key alone, however long the page is busy with it, and a text without keys as a whole', () => {
  const host = document.createElement('div')
  const textarea = host.appendChild(document.createElement('textarea'))
  const pasteText = vi.fn()
  watchTextField({
    host,
    signal: new AbortController().signal,
    widget: { term: { textarea } },
    debug() {},
    onEnd() {},
    // The key was too long ago to be remembered.
    input: { isEcho: () => false },
    clipboard: { isOwnPaste: () => false, pasteText },
  } as unknown as PaneCore)
  const put = (text: string) => {
    textarea.value = text
    textarea.dispatchEvent(new InputEvent('input', { data: text, inputType: 'insertText' }))
  }
  textarea.dispatchEvent(new KeyboardEvent('keypress', { key: 'p' }))
  put('p')
  expect(pasteText).not.toHaveBeenCalled()
  put('p')
  put('привет')
  expect(pasteText.mock.calls).toEqual([['p'], ['привет']])
})
