import { presentableDiff } from '@codemirror/merge'
import {
  type ChangeSpec,
  type EditorState,
  RangeSet,
  RangeSetBuilder,
  RangeValue,
  StateEffect,
  StateField,
  type Transaction,
} from '@codemirror/state'
import { differences } from './differences.ts'

const BYTE_ORDER_MARK = '\uFEFF'
const BREAK = /\r\n?|\n/g

/** A line break that is not the file's usual one. It keeps its place while the text around it changes. */
class OddBreak extends RangeValue {
  override startSide = 1
  override endSide = -1
  constructor(readonly text: string) {
    super()
  }
  override eq = (other: OddBreak) => other.text === this.text
}

/** What a file's text has that the widget's has not: it holds plain lines, and all of this is put back for a save. */
export interface TextForm {
  mark: string
  /** The one that most lines have, and new ones get. */
  lineBreak: string
  odd: RangeSet<OddBreak>
}

/** `usual`: the line break of a text that has none, as one that the user has emptied. */
export function formOf(text: string, usual = '\n'): TextForm {
  const mark = text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : ''
  if (!text.includes('\r')) return { mark, lineBreak: text.includes('\n') ? '\n' : usual, odd: RangeSet.empty }
  const breaks = [...text.slice(mark.length).matchAll(BREAK)]
  const count = (wanted: string) => breaks.filter(([found]) => found === wanted).length
  const lineBreak = ['\n', '\r\n', '\r'].reduce((most, next) => (count(next) > count(most) ? next : most))
  const odd = new RangeSetBuilder<OddBreak>()
  let shorter = 0
  for (const { 0: found, index } of breaks) {
    if (found !== lineBreak) odd.add(index - shorter, index - shorter + 1, new OddBreak(found))
    shorter += found.length - 1
  }
  return { mark, lineBreak, odd: odd.finish() }
}

/** The text as the widget holds it. */
export const plainLines = (text: string): string => text.replace(/^\uFEFF/, '').replace(BREAK, '\n')

export const setOddBreaks = StateEffect.define<TextForm['odd']>()

/** What the user puts in the place of a line break lies where that was, and is none. */
function stillBreaks(odd: TextForm['odd'], { changes, newDoc }: Transaction): TextForm['odd'] {
  let left = odd.map(changes)
  changes.iterChangedRanges((_from, _to, filterFrom, filterTo) => {
    left = left.update({ filterFrom, filterTo, filter: (from, to) => newDoc.sliceString(from, to) === '\n' })
  })
  return left
}

export const oddBreaks = StateField.define<TextForm['odd']>({
  create: () => RangeSet.empty,
  update: (odd, transaction) =>
    transaction.effects.find((effect) => effect.is(setOddBreaks))?.value ??
    (odd.size > 0 ? stillBreaks(odd, transaction) : odd),
})

/** The text as the file holds it. */
export function fileText(state: EditorState, { mark, lineBreak }: TextForm): string {
  const { doc } = state
  let text = mark
  let at = 0
  state.field(oddBreaks).between(0, doc.length, (from, to, odd) => {
    text += doc.sliceString(at, from, lineBreak) + odd.text
    at = to
  })
  return text + doc.sliceString(at, doc.length, lineBreak)
}

/** Turns a text into another, and leaves alone what they share: the caret and the user's own steps stay with it. */
export const changesTo = (before: string, after: string): ChangeSpec[] =>
  presentableDiff(before, after, { override: differences }).map(({ fromA, toA, fromB, toB }) => ({
    from: fromA,
    to: toA,
    insert: after.slice(fromB, toB),
  }))
