// @vitest-environment happy-dom
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'

const PATH = '/notes.md'

// A page keeps there what it knew, and here all windows have the same.
beforeEach(() => sessionStorage.clear())

/** The modules of one page, with an editor of the same file. */
async function openWindow() {
  vi.resetModules()
  const { places } = await import('./places.ts')
  const { createWidget } = await import('./widget.ts')
  const { EditorView } = await import('@codemirror/view')
  const parent = document.createElement('div')
  const setup = { path: PATH, text: 'черновик', readOnly: false, onChange() {}, onSave() {}, onAgree() {} }
  onTestFinished(createWidget(parent, setup).destroy)
  return { places, view: EditorView.findFromDOM(parent)! }
}

test.each([
  { who: 'has done nothing yet', typed: '', caret: 5 },
  { who: 'types already', typed: 'я', caret: 1 },
])('the place that the other windows tell after the editor has opened is taken by who $who', async (given) => {
  const first = await openWindow()
  onTestFinished(first.places.share())
  first.view.dispatch({ selection: { anchor: 5 }, userEvent: 'select' })

  const { places, view } = await openWindow()
  if (given.typed) {
    view.dispatch({ changes: { from: 0, insert: given.typed }, selection: { anchor: 1 }, userEvent: 'input.type' })
  }
  onTestFinished(places.share())
  await vi.waitFor(() => expect(places.get(PATH)?.anchor).toBe(5))
  expect(view.state.selection.main.head).toBe(given.caret)
})

test('where the user goes in another window after the editor has opened, it does not follow', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const first = await openWindow()
  onTestFinished(first.places.share())
  const { places, view } = await openWindow()
  vi.setSystemTime(Date.now() + 1)
  first.view.dispatch({ selection: { anchor: 5 }, userEvent: 'select' })

  onTestFinished(places.share())
  await vi.waitFor(() => expect(places.get(PATH)?.anchor).toBe(5))
  expect(view.state.selection.main.head).toBe(0)
})
