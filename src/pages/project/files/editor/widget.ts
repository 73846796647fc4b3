import { isolateHistory } from '@codemirror/commands'
import { EditorSelection, EditorState, StateEffect, Transaction } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'
import { reportCrash } from '#pages/kit/system'
import { language } from './language.ts'
import { places } from './places.ts'
import { standardSet } from './standard-set.ts'
import { difference, formOf, plainLines } from './text-form.ts'
import { theme } from './theme.ts'

export interface EditorSetup {
  path: string
  text: string
  readOnly: boolean
  /** With the whole text, in the form that the file has. */
  onChange(text: string): void
  onSave(): void
}

export function createWidget(parent: HTMLElement, { path, text, readOnly, onChange, onSave }: EditorSetup) {
  /** The text that was last given or reported. */
  let known = text
  let form = formOf(text)

  function save(): true {
    onSave()
    return true
  }

  const report = EditorView.updateListener.of(({ docChanged, transactions, state: { doc } }) => {
    if (!docChanged || transactions.every((change) => change.annotation(Transaction.remote))) return
    // With every change undone it is the given text again, also one whose line breaks are mixed.
    known = doc.eq(given.doc) ? given.text : form.mark + doc.sliceString(0, doc.length, form.lineBreak)
    onChange(known)
  })

  const noteSelection = EditorView.updateListener.of(({ selectionSet, docChanged }) => {
    if (selectionSet || docChanged) notePlace()
  })

  const doc = plainLines(text)
  const place = places.get(path)
  const within = (at = 0) => Math.min(at, doc.length)
  const view = new EditorView({
    parent,
    doc,
    selection: EditorSelection.single(within(place?.anchor), within(place?.head)),
    scrollTo: EditorView.scrollIntoView(within(place?.top), { y: 'start', yMargin: 0 }),
    extensions: [
      keymap.of([{ key: 'Mod-s', run: save, scope: 'editor search-panel' }]),
      standardSet,
      theme,
      report,
      noteSelection,
      EditorState.readOnly.of(readOnly),
      EditorView.contentAttributes.of({ 'aria-label': 'Содержимое файла' }),
    ],
  })

  let top = within(place?.top)
  function notePlace(): void {
    const { anchor, head } = view.state.selection.main
    places.set(path, { anchor, head, top })
  }
  view.scrollDOM.addEventListener('scroll', () => {
    // Asked only here: after a key the editor would have to lay its text out for the answer.
    top = view.lineBlockAtHeight(view.scrollDOM.scrollTop).from
    notePlace()
  })

  let given = { text, doc: view.state.doc }

  language(path)?.then(
    (support) => view.dispatch({ effects: StateEffect.appendConfig.of(support) }),
    // The text is there all the same, without colours.
    (error) => reportCrash('editor-language', error),
  )

  return {
    /** Takes a text from elsewhere. Only what differs is replaced, so caret and scrolling stay with their lines. */
    show(next: string): void {
      if (next === known) return
      known = next
      form = formOf(next)
      view.dispatch({
        changes: difference(view.state.doc.toString(), plainLines(next)),
        annotations: [Transaction.remote.of(true), isolateHistory.of('full')],
      })
      given = { text: next, doc: view.state.doc }
    },
    destroy: () => view.destroy(),
  }
}
