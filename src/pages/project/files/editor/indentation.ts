import { indentLess, indentMore } from '@codemirror/commands'
import { indentUnit } from '@codemirror/language'
import { countColumn, EditorSelection, type Extension } from '@codemirror/state'
import { type Command, keymap } from '@codemirror/view'

const TAB = '\t'
/** Enough of a long file to know its habit. */
const READ_CHARS = 100_000

/** For a file that has no indented line yet. Make takes nothing but tabs. */
const USUAL: readonly [RegExp, string][] = [
  [/(?:^|[\\/])(?:gnu)?makefile$|\.(?:mk|go)$/i, TAB],
  [/\.(?:py|java|kt|rs|c|h|cc|cpp|hpp|cs|php|swift)$/i, ' '.repeat(4)],
]

/** What one more level of indentation looks like in the file. */
export function indentationOf(text: string, path: string): string {
  const steps = new Map<number, number>()
  let tabs = 0
  let before = 0
  for (const [, blanks = ''] of text.slice(0, READ_CHARS).matchAll(/^([ \t]*)[^\s*]/gm)) {
    if (blanks.startsWith(TAB)) tabs++
    const deeper = blanks.length - before
    if (deeper > 1 && !blanks.includes(TAB)) steps.set(deeper, (steps.get(deeper) ?? 0) + 1)
    before = blanks.length
  }
  const [step, times] = [...steps].sort(([a, often], [b, oftenest]) => oftenest - often || a - b)[0] ?? [0, 0]
  if (tabs > times) return TAB
  return step > 0 ? ' '.repeat(step) : (USUAL.find(([names]) => names.test(path))?.[1] ?? '  ')
}

/** Up to the next stop, or for whole lines when some are selected. */
const indent: Command = (view) => {
  const { state } = view
  if (state.readOnly) return false
  if (state.selection.ranges.some(({ empty }) => !empty)) return indentMore(view)
  const unit = state.facet(indentUnit)
  const change = state.changeByRange(({ from }) => {
    const line = state.doc.lineAt(from)
    const column = countColumn(line.text, state.tabSize, from - line.from)
    const insert = unit === TAB ? TAB : ' '.repeat(unit.length - (column % unit.length))
    return { changes: { from, insert }, range: EditorSelection.cursor(from + insert.length) }
  })
  view.dispatch(state.update(change, { scrollIntoView: true, userEvent: 'input.indent' }))
  return true
}

/** Escape, then Tab leaves the editor. */
export const indentation = (text: string, path: string): Extension => [
  indentUnit.of(indentationOf(text, path)),
  keymap.of([{ key: 'Tab', run: indent, shift: indentLess }]),
]
