import { Chunk } from '@codemirror/merge'
import { EditorState, Text } from '@codemirror/state'
import { expect, test } from 'vitest'
import { differences } from './differences.ts'
import { changesTo } from './text-form.ts'

const textOf = (text: string) => Text.of(text.split('\n'))

test.each([
  ['one more', 'a\nb\nc\n\ne', 'a\nbz\nc\n\n\ne'],
  ['one less', 'a\nbz\nc\n\n\ne', 'a\nb\nc\n\ne'],
  ['one at the top', '\na\nb', '\n\na\nb\nc'],
])('empty lines among others are shown, and can be taken back: %s', (_, original, text) => {
  const [before, now] = [textOf(original), textOf(text)]
  const chunks = Chunk.build(before, now, { override: differences })
  const back = chunks.map(({ fromA, toA, fromB, toB }) => {
    expect([toA - fromA, toB - fromB]).not.toEqual([0, 0])
    return { from: fromB, to: Math.min(toB, now.length), insert: before.slice(fromA, Math.min(toA, before.length)) }
  })
  expect(EditorState.create({ doc: now }).update({ changes: back }).state.doc.toString()).toBe(original)
})

test('the caret stays in its line when a formatter has changed each line and wrapped some', () => {
  const lines = Array.from({ length: 600 }, (_, at) => `    value${at} = compute('${at}')`)
  const wrap = (line: string) => line.replace('compute(', 'compute(\n\t\t').replace(')', '\n\t)')
  const next = lines.map((line, at) => {
    const formatted = `\t${line.trim().replaceAll("'", '"')};`
    return at % 10 === 3 ? wrap(formatted) : formatted
  })
  const before = EditorState.create({ doc: lines.join('\n') })
  const { state, changes } = before.update({ changes: changesTo(before.doc.toString(), next.join('\n')) })
  expect(state.doc.toString()).toBe(next.join('\n'))
  const found = [5, 277, 450, 599].map((at) => state.doc.lineAt(changes.mapPos(before.doc.line(at + 1).to - 2)).text)
  expect(found).toEqual([5, 277, 450, 599].map((at) => next[at]))
})
