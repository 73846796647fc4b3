// @vitest-environment happy-dom

import { EditorView } from '@codemirror/view'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createWidget } from './widget.ts'

test('mixed line breaks stay in their places when the text was edited and then took the place of another', () => {
  const parent = document.createElement('div')
  const onChange = vi.fn()
  const text = 'one\r\ntwo\nthree\n'
  const setup = { path: '/a.txt', text, readOnly: false, onChange, onSave() {}, onAgree() {} }
  const widget = createWidget(parent, setup)
  onTestFinished(widget.destroy)
  const view = EditorView.findFromDOM(parent)!
  view.dispatch({ changes: { from: 0, to: 3 } })
  widget.remember('disk')
  view.dispatch({ changes: { from: view.state.doc.length, insert: 'four' } })
  expect(onChange).toHaveBeenLastCalledWith('\r\ntwo\nthree\nfour')
})
