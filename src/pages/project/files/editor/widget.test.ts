// @vitest-environment happy-dom

import { undo } from '@codemirror/commands'
import { EditorView } from '@codemirror/view'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createWidget } from './widget.ts'

function editorOf(text: string, path = '/a.txt') {
  const parent = document.createElement('div')
  const onChange = vi.fn()
  const widget = createWidget(parent, { path, text, readOnly: false, onChange, onSave() {}, onAgree() {} })
  onTestFinished(widget.destroy)
  return { widget, onChange, view: EditorView.findFromDOM(parent)! }
}

test('mixed line breaks stay in their places when the text was edited and then took the place of another', () => {
  const { widget, onChange, view } = editorOf('one\r\ntwo\nthree\n')
  view.dispatch({ changes: { from: 0, to: 3 } })
  widget.remember('disk')
  view.dispatch({ changes: { from: view.state.doc.length, insert: 'four' } })
  expect(onChange).toHaveBeenLastCalledWith('\r\ntwo\nthree\nfour')
})

test('a line break that was deleted and brought back is the same one after the next change', () => {
  const { onChange, view } = editorOf('one\r\ntwo\nthree\n')
  view.dispatch({ changes: { from: 3, to: 4 } })
  undo(view)
  view.dispatch({ changes: { from: view.state.doc.length, insert: 'four' } })
  expect(onChange).toHaveBeenLastCalledWith('one\r\ntwo\nthree\nfour')
})

test('a file that was emptied keeps its line breaks while another one is looked at', () => {
  const first = editorOf('one\r\ntwo\r\n', '/a.bat')
  first.view.dispatch({ changes: { from: 0, to: first.view.state.doc.length } })
  first.widget.destroy()
  const { onChange, view } = editorOf('', '/a.bat')
  view.dispatch({ changes: { from: 0, insert: 'three\nfour' } })
  expect(onChange).toHaveBeenLastCalledWith('three\r\nfour')
  undo(view)
  undo(view)
  expect(onChange).toHaveBeenLastCalledWith('one\r\ntwo\r\n')
})
