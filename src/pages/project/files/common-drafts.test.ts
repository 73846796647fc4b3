// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'

const PATH = '/w/a'
let disk = { text: 'old', mtime: 1 }
let diskAnswers = Promise.resolve()

/** The module of another page. */
async function openWindow() {
  vi.resetModules()
  const { useFiles } = await import('./documents.ts')
  const { shareDrafts } = await import('./common-drafts.ts')
  onTestFinished(shareDrafts())
  const files = useFiles.getState
  return { files, doc: () => files().docs[PATH] }
}

beforeEach(() => {
  disk = { text: 'old', mtime: 1 }
  fakeBridge({
    async fsRead(path: string) {
      await diskAnswers
      return { ok: true, path, size: 1, ...disk }
    },
    fsStat: async () => ({ exists: true, kind: 'file', mtime: disk.mtime }),
    async fsWrite(_: string, text: string) {
      disk = { text, mtime: disk.mtime + 1 }
      return { ok: true, mtime: disk.mtime }
    },
  })
})
afterEach(() => sessionStorage.clear())

test('a file has one draft in all windows, and the next window goes on with it', async () => {
  const main = await openWindow()
  await main.files().open(PATH)
  main.files().edit(PATH, 'раз')

  const popout = await openWindow()
  // The pane reads the file before the draft is there.
  const opened = popout.files().open(PATH)
  await vi.waitFor(() => expect(popout.doc()).toMatchObject({ text: 'раз', saved: 'old' }))
  await opened
  expect(popout.doc()).not.toMatchObject({ conflict: true })

  popout.files().edit(PATH, 'раз два')
  await vi.waitFor(() => expect(main.doc()?.text).toBe('раз два'))
  await main.files().save(PATH)
  await vi.waitFor(() => expect(popout.doc()).toMatchObject({ text: 'раз два', saved: 'раз два', mtime: 2 }))
  expect(disk.text).toBe('раз два')
})

test('what is typed on right after a save stays', async () => {
  const main = await openWindow()
  await main.files().open(PATH)
  main.files().edit(PATH, 'раз')
  const popout = await openWindow()
  await vi.waitFor(() => expect(popout.doc()?.text).toBe('раз'))

  let answer = () => {}
  diskAnswers = new Promise((answered) => {
    answer = answered
  })
  await main.files().save(PATH)
  await vi.waitFor(() => expect(popout.doc()?.loading).toBe(true))
  main.files().edit(PATH, 'раз два')
  // The other window has read the file before it hears of the new draft.
  answer()
  await vi.waitFor(() => expect(popout.doc()?.text).toBe('раз два'))
  expect(main.doc()?.text).toBe('раз два')
})
