import { historyField, isolateHistory, redoDepth, undoDepth } from '@codemirror/commands'
import { getChunks, unifiedMergeView } from '@codemirror/merge'
import { gotoLine } from '@codemirror/search'
import { Compartment, EditorSelection, EditorState, type Extension, StateEffect, Transaction } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'
import { reportCrash } from '#pages/kit/system'
import type { ShownFile } from '#pages/model/files'
import { differences } from './differences.ts'
import { indentation } from './indentation.ts'
import { language } from './language.ts'
import { dropOldPlaces, type Place, places } from './places.ts'
import { standardSet } from './standard-set.ts'
import { changesTo, fileText, formOf, oddBreaks, plainLines, setOddBreaks } from './text-form.ts'
import { theme } from './theme.ts'

export interface EditorSetup {
  path: string
  text: string
  readOnly: boolean
  /** With the whole text, in the form that the file has. */
  onChange(text: string): void
  onSave(): void
  /** The user has gone through all that differs from the other text. */
  onAgree(): void
}

/** By path: the text with its steps, as its last editor left them. Who looks at another file can still undo. */
const left = new Map<string, { steps: unknown; lineBreak: string }>()
const LEFT_MAX = 20
const STEPS = { history: historyField }

/** A file that was only read has no steps, and its text is on the disk. */
function leave(path: string, state: EditorState, lineBreak: string): void {
  left.delete(path)
  if (undoDepth(state) + redoDepth(state) > 0) left.set(path, { steps: state.toJSON(STEPS), lineBreak })
  for (const longest of [...left.keys()].slice(0, -LEFT_MAX)) left.delete(longest)
}

export function createWidget(parent: HTMLElement, { path, text, readOnly, onChange, onSave, onAgree }: EditorSetup) {
  /** The text that was last given or reported. */
  let known = text
  const before = left.get(path)
  let form = formOf(text, before?.lineBreak)
  const comparison = new Compartment()

  function save(): true {
    onSave()
    return true
  }

  const report = EditorView.updateListener.of(({ docChanged, transactions, state }) => {
    if (!docChanged || transactions.every((change) => change.annotation(Transaction.remote))) return
    // With every change undone it is the given text again, to the last line break, and the next change goes on from it.
    const isGiven = state.doc.eq(given.doc)
    known = isGiven ? given.text : fileText(state, form)
    if (isGiven) {
      form = formOf(known, form.lineBreak)
      view.dispatch({ effects: setOddBreaks.of(form.odd) })
    }
    onChange(known)
  })

  const noteSelection = EditorView.updateListener.of(({ selectionSet, docChanged, transactions }) => {
    if (selectionSet || transactions.some((change) => change.annotation(Transaction.userEvent))) isPlaceless = false
    if (selectionSet || docChanged) notePlace()
  })

  const extensions = [
    keymap.of([
      { key: 'Mod-s', run: save, scope: 'editor search-panel' },
      { key: 'Ctrl-g', run: gotoLine },
    ]),
    standardSet,
    indentation(text, path),
    theme,
    oddBreaks,
    comparison.of([]),
    report,
    noteSelection,
    EditorState.readOnly.of(readOnly),
    EditorView.contentAttributes.of({ 'aria-label': 'Содержимое файла', 'data-takes-letters': 'true' }),
  ]

  const doc = plainLines(text)
  const place = places.get(path)
  const within = (at = 0) => Math.min(at, doc.length)

  /** With the steps that led to it, and what was changed elsewhere since. */
  function firstState(): EditorState {
    const state = before
      ? EditorState.fromJSON(before.steps, { extensions }, STEPS)
      : EditorState.create({ doc, extensions })
    return state.update({
      changes: changesTo(state.doc.toString(), doc),
      selection: EditorSelection.single(within(place?.anchor), within(place?.head)),
      effects: setOddBreaks.of(form.odd),
      annotations: [Transaction.remote.of(true), Transaction.addToHistory.of(false)],
    }).state
  }

  const view = new EditorView({
    parent,
    state: firstState(),
    scrollTo: EditorView.scrollIntoView(within(place?.top), { y: 'start', yMargin: 0 }),
  })

  let top = within(place?.top)
  function notePlace(): void {
    if (isPlaceless) return
    const { anchor, head } = view.state.selection.main
    places.set(path, { anchor, head, top, at: Date.now() })
  }
  view.scrollDOM.addEventListener('scroll', () => {
    // Asked only here: after a key the editor would have to lay its text out for the answer.
    top = view.lineBlockAtHeight(view.scrollDOM.scrollTop).from
    if (top > 0) isPlaceless = false
    notePlace()
  })

  /** The caret stands at the top, which is no place that the user has chosen. */
  let isPlaceless = !place
  const openedAt = Date.now()
  function goBackTo({ anchor, head, top, at }: Place): void {
    // Where the user has gone since then in another window is no answer.
    if (!isPlaceless || at > openedAt) return
    const { length } = view.state.doc
    view.dispatch({
      selection: EditorSelection.single(Math.min(anchor, length), Math.min(head, length)),
      effects: EditorView.scrollIntoView(Math.min(top, length), { y: 'start', yMargin: 0 }),
    })
  }
  const callOff = place ? undefined : places.whenKnown(path, goBackTo)

  let given = { text, doc: view.state.doc }

  language(path)?.then(
    (support) => view.dispatch({ effects: StateEffect.appendConfig.of(support) }),
    // The text is there all the same, without colours.
    (error) => reportCrash('editor-language', error),
  )

  /** Only what differs is replaced, so caret and scrolling stay with their lines. */
  function replace(next: string, undoable: boolean): void {
    // Of this very text: what the user has typed since the last one was given has moved its line breaks.
    form = formOf(next, form.lineBreak)
    view.dispatch({
      changes: changesTo(view.state.doc.toString(), plainLines(next)),
      effects: setOddBreaks.of(form.odd),
      annotations: [
        Transaction.remote.of(true),
        undoable ? isolateHistory.of('full') : Transaction.addToHistory.of(false),
      ],
    })
  }

  function differencesFrom(other: string): Extension {
    const count = (state: EditorState) => getChunks(state)?.chunks.length ?? 0
    // Other line breaks are a difference that nobody sees here.
    const isWhole = formOf(other, form.lineBreak).lineBreak === form.lineBreak
    return [
      unifiedMergeView({
        original: plainLines(other),
        mergeControls: !readOnly,
        gutter: true,
        diffConfig: { override: differences },
      }),
      EditorView.updateListener.of(({ startState, state }) => {
        if (isWhole && count(startState) > 0 && count(state) === 0) onAgree()
      }),
    ]
  }

  return {
    /** Takes a text from elsewhere. What others wrote into the file is no step that the user would take back. */
    show(next: string, undoable: boolean): void {
      if (next === known) return
      known = next
      replace(next, undoable)
      given = { text: next, doc: view.state.doc }
    },

    /** The text that the user's took the place of: one step back leads to it. */
    remember(lost: string): void {
      const own = known
      replace(lost, true)
      replace(own, true)
    },

    /** Marks what differs from the other text, which may be taken over piece by piece. */
    compare(other: string | undefined): void {
      view.dispatch({ effects: comparison.reconfigure(other === undefined ? [] : differencesFrom(other)) })
    },

    /** Without a number it asks for one. */
    goTo(line: ShownFile['line']): void {
      view.focus()
      if (line === 'last') return
      isPlaceless = false
      if (line === undefined) gotoLine(view)
      else {
        const { from } = view.state.doc.line(Math.max(1, Math.min(line, view.state.doc.lines)))
        view.dispatch({
          selection: EditorSelection.cursor(from),
          effects: EditorView.scrollIntoView(from, { y: 'center' }),
        })
      }
    },

    destroy(): void {
      callOff?.()
      leave(path, view.state, form.lineBreak)
      dropOldPlaces()
      view.destroy()
    },
  }
}
