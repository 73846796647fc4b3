// @vitest-environment happy-dom

import { screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import type { PaneCore } from './core.ts'
import { takeDrops } from './file-drop.ts'
import { TypingOrder } from './typing-order.ts'

test('a picture that could not be saved does not keep the others out, and the user is told', async () => {
  fakeBridge({
    pathForFile: ({ name }: File) => (name === 'a.txt' ? '/a.txt' : ''),
    saveImageBytes: () => Promise.reject(new Error('диск полон')),
  })
  const host = document.createElement('div')
  const pasteText = vi.fn()
  const page = { pane: () => ({ agent: 'claude' }), onFocus() {} }
  const focus = vi.fn()
  const order = new TypingOrder()
  const core = {
    host,
    page,
    state: {},
    sleep: {},
    widget: { term: { focus } },
    clipboard: { pasteText },
    input: { order },
  }
  takeDrops(core as unknown as PaneCore)
  const files = [new File(['a'], 'a.txt'), new File(['b'], 'b.png', { type: 'image/png' })]
  const dataTransfer = { types: ['Files'], files, getData: () => '' }
  host.dispatchEvent(Object.assign(new Event('drop'), { dataTransfer }))
  // Later the user may write elsewhere.
  expect(focus).toHaveBeenCalledOnce()
  order.add(() => pasteText('what is in it?'))
  await screen.findByText(/не все файлы \(1 из 2\)/)
  expect(pasteText.mock.calls).toEqual([['/a.txt '], ['what is in it?']])
  expect(focus).toHaveBeenCalledOnce()
})
