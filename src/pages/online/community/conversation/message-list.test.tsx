// @vitest-environment happy-dom

import { act } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { useCommunity } from '#pages/model/community'
import { MessageList } from './message-list.tsx'

const rtRequest = vi.fn(async () => ({ ok: true as const, data: [] }))
const actions = { reply: vi.fn(), edit: vi.fn(), remove: vi.fn(), report: vi.fn() }
const message = (seq: number) => ({ chat: 'c', id: `m${seq}`, seq, author: 2, text: `${seq}`, at: seq })

/** The list as high as `height`, and its messages as high as `content`. */
async function show(height: number, content: number) {
  await renderPage(null)
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(height)
  vi.spyOn(HTMLElement.prototype, 'scrollHeight', 'get').mockReturnValue(content)
  fakeBridge({ rtRequest })
  rtRequest.mockClear()
  useCommunity.setState({ msgs: { c: [message(7)] }, full: {}, profiles: { 2: { id: 2 } } })
  await renderPage(<MessageList chat="c" actions={actions} written={0} isReadOnly />)
  await act(async () => useCommunity.setState({ msgs: { c: [message(7), message(8)] } }))
  return rtRequest.mock.calls.length > 0
}

test('older messages come by themselves where there is room for them, but not to a list out of sight', async () => {
  expect(await show(300, 200)).toBe(true)
  expect(await show(300, 900)).toBe(false)
  expect(await show(0, 0)).toBe(false)
  vi.restoreAllMocks()
})
