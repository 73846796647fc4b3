import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryDesktop, type MemoryWindow } from '#desktop'
import { createQuestions } from './questions.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function open() {
  const desktop = createMemoryDesktop()
  const window = desktop.windows.create({ title: '', width: 800, height: 600, backgroundColor: '' }) as MemoryWindow
  window.showInactive()
  desktop.dialogs.answer.button = () => 1
  let page: MemoryWindow | undefined
  const ask = createQuestions({ desktop, focusedPage: () => page })
  return { desktop, window, ask, lookAtPage: () => (page = window) }
}
const question = { title: 'Записать файл?', detail: 'a.txt' }

test('a question waits for the user, who is called, and is left without an answer when he does not come', async () => {
  const { desktop, window, ask } = open()
  const [first, second] = [ask(question), vi.fn()]
  await vi.advanceTimersByTimeAsync(119_999)
  expect([desktop.dialogs.boxes, desktop.notifications.shown.map(({ body }) => body)]).toEqual([[], ['Записать файл?']])
  window.focus()
  expect(await first).toBe(true)

  window.blur()
  void ask(question).then(second)
  await vi.advanceTimersByTimeAsync(120_000)
  expect(second).toHaveBeenCalledExactlyOnceWith(undefined)
  expect(desktop.dialogs.boxes).toHaveLength(1)
})

test('to a user who looks at a page of an extension the question comes at once', async () => {
  const { ask, lookAtPage } = open()
  lookAtPage()
  expect(await ask(question)).toBe(true)
})

test.each(['while he is called', 'while he reads'])('whoever asked may take the question back %s', async (when) => {
  const { desktop, window, ask } = open()
  const taken = new AbortController()
  if (when === 'while he reads') {
    window.focus()
    desktop.dialogs.message = async () => {
      taken.abort()
      return 1
    }
  }
  const answer = ask({ ...question, signal: taken.signal })
  taken.abort()
  window.focus()
  expect(await answer).toBe(false)
})

test('a question tells how much of a long input it does not show', async () => {
  const { desktop, window, ask } = open()
  window.focus()
  await ask({ ...question, detail: 'x'.repeat(8123) })
  expect(desktop.dialogs.boxes[0]!.detail).toMatch(/^x{8000}\n… не показано знаков: 123$/)
})

test('no text of an extension can be made to look like another', async () => {
  const { desktop, window, ask } = open()
  window.focus()
  await ask({ title: 'Кому:\n\n \u202eanna', detail: '{ "to": "\u2066a\u2069" }' })
  expect(desktop.dialogs.boxes[0]).toMatchObject({
    message: 'Кому: \\u202eanna',
    detail: '{ "to": "\\u2066a\\u2069" }',
  })
})
