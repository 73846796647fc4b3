import { EditorState } from '@codemirror/state'
import { expect, test } from 'vitest'
import { indentationOf } from './indentation.ts'
import { changesTo, fileText, formOf, oddBreaks, plainLines, setOddBreaks } from './text-form.ts'

function opened(text: string) {
  const form = formOf(text)
  const state = EditorState.create({ doc: plainLines(text), extensions: oddBreaks })
  return { form, state: state.update({ effects: setOddBreaks.of(form.odd) }).state }
}

test.each([
  ['a\nb\n', 'a\nc\nb\n'],
  ['\uFEFFa\r\nb\r\n', '\uFEFFa\r\nc\r\nb\r\n'],
  ['a\r\nb\nc\nd\r', 'a\r\nc\nb\nc\nd\r'],
  ['a\rb\r\n\r\n\n', 'a\rc\r\nb\r\n\r\n\n'],
])('%j with a new line gets only that line: %j', (text, saved) => {
  const { form, state } = opened(text)
  expect(fileText(state, form)).toBe(text)
  expect(fileText(state.update({ changes: { from: 2, insert: 'c\n' } }).state, form)).toBe(saved)
})

test('a joined line takes its own line break with it, and no other', () => {
  const { form, state } = opened('a\r\nb\r\nc\nd\n')
  expect(fileText(state.update({ changes: { from: 5, to: 6 } }).state, form)).toBe('a\r\nb\r\ncd\n')
})

test('what takes the place of a line break is saved as it was written', () => {
  const { form, state } = opened('a\r\nb\r\nc\nd\n')
  expect(fileText(state.update({ changes: { from: 3, to: 4, insert: ', ' } }).state, form)).toBe('a\r\nb, c\nd\n')
})

test('what lies between two changes is left alone', () => {
  const before = EditorState.create({ doc: 'first\nsecond\nthird\n' })
  const { state, changes } = before.update({ changes: changesTo(before.doc.toString(), 'zero\nsecond\nthird\nlast\n') })
  expect([state.doc.toString(), changes.mapPos(8, 1)]).toEqual(['zero\nsecond\nthird\nlast\n', 7])
})

test('in a long text, too, the caret stays in its line when others change all around it', () => {
  const lines = Array.from({ length: 1000 }, (_, at) => `const value${at} = compute(${at})`)
  const before = EditorState.create({ doc: lines.join('\n') })
  const next = lines.map((line, at) => (at % 90 === 40 ? `${line};` : line)).join('\n')
  const { state, changes } = before.update({ changes: changesTo(before.doc.toString(), next) })
  expect(state.doc.toString()).toBe(next)
  expect(state.doc.lineAt(changes.mapPos(before.doc.line(500).to)).number).toBe(500)
})

test.each([
  ['all: build\n\techo one\n', 'Makefile', '\t'],
  ['', 'src/Makefile', '\t'],
  ['if a:\n    b\n    if c:\n        d\n', 'a.py', '    '],
  ['/**\n * Remark\n */\nif (a) {\n  b(\n    c)\n}\n', 'a.js', '  '],
  ['if a:\n\tb\n\tif c:\n\t\td\n', 'a.py', '\t'],
  ['words\n', 'a.txt', '  '],
])('%j in %s is indented by %j', (text, path, unit) => {
  expect(indentationOf(text, path)).toBe(unit)
})
