// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { forgetTyped } from '#pages/model/chats'
import { useCommunity } from '#pages/model/community'
import type { CommunityMessage, RtAnswer, RtFrame, RtUploadInput } from '#shared/online/community'
import { Composer } from './composer.tsx'

const OK: RtAnswer = { ok: true, data: null }
const rtRequest = vi.fn<(frame: RtFrame) => Promise<RtAnswer>>()
const rtUpload = vi.fn(async ({ name, mime }: RtUploadInput) => ({ id: 'f1', name, mime, size: 1 }))
const onDone = vi.fn()
/** The browser's own editing, which it can undo. */
const execCommand = vi.fn(() => true)

const chat = { id: 'c1', kind: 'group' as const, title: 'Клуб', seq: 0, readSeq: 0 }
const message: CommunityMessage = { chat: 'c1', seq: 7, id: 'm7', author: 1, text: 'старый текст', at: 1 }

const show = (more: { reply?: CommunityMessage; edit?: CommunityMessage } = {}) =>
  renderPage(<Composer chat={chat} onDone={onDone} {...more} />)
const field = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Сообщение' })
const type = (value: string) => fireEvent.change(field(), { target: { value } })
const press = (key: string, more = {}) => act(async () => void fireEvent.keyDown(field(), { key, ...more }))
const sent = (t: string) => rtRequest.mock.calls.flatMap(([frame]) => (frame.t === t ? [frame] : []))
const paste = (...files: File[]) =>
  act(async () => void fireEvent.paste(field(), { clipboardData: { files, types: ['Files'] } }))

beforeEach(() => {
  vi.clearAllMocks()
  rtRequest.mockResolvedValue(OK)
  forgetTyped(() => true)
  fakeBridge({ rtRequest, rtUpload })
  document.execCommand = execCommand
})

test('only what was sent leaves the field when the answer is late', async () => {
  let answer = (_: RtAnswer) => {}
  rtRequest.mockImplementation(({ t }) =>
    t === 'send' ? new Promise((resolve) => (answer = resolve)) : Promise.resolve(OK),
  )
  await show({ reply: message })
  type('раз')
  await press('Enter')
  type('раз, два')
  await press('Enter')
  await act(async () => answer(OK))
  expect(sent('send')).toMatchObject([{ chat: 'c1', text: 'раз', replyTo: 7 }])
  expect(field().value).toBe(', два')
  expect(onDone).toHaveBeenCalledOnce()
})

test('the same text after a lost answer is the same message; another text is another', async () => {
  rtRequest.mockResolvedValue({ ok: false, code: 'timeout', message: 'Сервер не ответил' })
  await show()
  type('раз')
  await press('Enter')
  screen.getByText('Сервер не ответил')
  await press('Enter')
  type('два')
  await press('Enter')
  rtRequest.mockResolvedValue({ ok: false, code: 'forbidden', message: 'Нельзя' })
  await press('Enter')
  await press('Enter')
  const [first, again, other, refused, anew] = sent('send').map(({ id }) => id)
  expect([again, refused]).toEqual([first, other])
  expect(new Set([first, other, anew]).size).toBe(3)
  expect(field().value).toBe('два')
})

test('a message that arrives after all leaves the field, and what was typed on stays', async () => {
  rtRequest.mockResolvedValue({ ok: false, code: 'offline', message: 'Нет связи' })
  await show()
  type('раз')
  await press('Enter')
  type('раз два')
  const id = sent('send')[0]?.id
  const arrive = (id: unknown) =>
    act(async () => useCommunity.setState({ msgs: { c1: [{ ...message, id: String(id), text: 'раз' }] } }))
  await arrive('other')
  expect(field().value).toBe('раз два')
  await arrive(id)
  expect(field().value).toBe('два')
})

test('nobody reads what the last user of the window has typed', async () => {
  const comes = (id: number) => act(async () => useCommunity.setState({ me: { id } }))
  await comes(1)
  await show()
  type('для своих')
  await act(async () => useCommunity.setState({ me: null }))
  await comes(1)
  expect(field().value).toBe('для своих')
  await comes(2)
  expect(field().value).toBe('')
})

test.each([
  [1, 'для своих'],
  [2, ''],
])('after a restart user %i finds %j, which user 1 has typed', async (id, found) => {
  useCommunity.setState({ me: { id: 1 } })
  vi.resetModules()
  const { setTyped, typedIn } = await import('#pages/model/chats')
  const { useCommunity: fresh } = await import('#pages/model/community')
  const { draftOf } = await import('./drafts.ts')
  setTyped(draftOf('c1'), 'для своих')
  fresh.setState({ me: { id } })
  expect(typedIn(draftOf('c1'))).toBe(found)
})

test('a message is changed in the field, and Escape gives it up', async () => {
  await show()
  type('черновик')
  await show({ edit: message })
  expect(field().value).toBe('старый текст')
  type('  ')
  await press('Enter')
  expect(sent('edit')).toEqual([])
  type(' новый текст ')
  await press('Enter')
  expect(sent('edit')).toEqual([{ t: 'edit', chat: 'c1', seq: 7, text: 'новый текст' }])
  await press('Escape')
  await show()
  expect(field().value).toBe('черновик')
  await show({ edit: message })
  expect(field().value).toBe('старый текст')
  expect(onDone).toHaveBeenCalledTimes(2)
})

test('a change that is given up while it is being saved leaves the draft and the next change alone', async () => {
  let answer = (_: RtAnswer) => {}
  rtRequest.mockImplementation(({ t }) =>
    t === 'edit' ? new Promise((resolve) => (answer = resolve)) : Promise.resolve(OK),
  )
  const turnTo = (edit?: CommunityMessage) => show({ edit })
  await show()
  type('черновик')
  await turnTo(message)
  type('новый текст')
  await press('Enter')
  await turnTo({ ...message, seq: 8, text: 'другое' })
  await act(async () => answer(OK))
  expect([field().value, onDone.mock.calls.length]).toEqual(['другое', 0])
  type('другое, но дольше')
  await turnTo()
  expect(field().value).toBe('черновик')
  await turnTo({ ...message, seq: 8, text: 'другое' })
  expect(field().value).toBe('другое, но дольше')
})

test('what Escape clears can be brought back as any other change of the text', async () => {
  await show()
  type('длинный рассказ')
  execCommand.mockImplementationOnce(() => {
    expect([field().selectionStart, field().selectionEnd]).toEqual([0, field().value.length])
    return true
  })
  await press('Escape')
  expect(execCommand).toHaveBeenCalledWith('delete', false, '')
  expect(field().value).toBe('')
})

test('Enter that ends a composition, or comes with Shift, sends nothing', async () => {
  await show()
  type('раз')
  await press('Enter', { isComposing: true })
  await press('Enter', { shiftKey: true })
  expect(sent('send')).toEqual([])
})

test('a pasted file is sent with the text; one that is too large is not even uploaded', async () => {
  await show()
  type('вот')
  const large = new File(['x'], 'кино.mp4')
  Object.defineProperty(large, 'size', { value: 10 * 1024 * 1024 + 1 })
  await paste(large)
  screen.getByText('Файл больше 10 МБ')
  expect(rtUpload).not.toHaveBeenCalled()
  await paste(new File(['x'], 'заметка'))
  expect(rtUpload).toHaveBeenCalledWith({
    name: 'заметка',
    mime: 'application/octet-stream',
    data: new TextEncoder().encode('x'),
  })
  expect(sent('send')).toMatchObject([{ text: 'вот', attach: ['f1'] }])
  expect(field().value).toBe('')
})

test('a file that is pasted while a message is on its way is refused with a reason', async () => {
  rtRequest.mockReturnValue(new Promise(() => {}))
  await show()
  type('раз')
  await press('Enter')
  await paste(new File(['x'], 'снимок.png'))
  screen.getByText('Сначала должно уйти предыдущее сообщение')
})

test('the others hear at most every three seconds that the user types', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  await show()
  for (const [text, ms] of [
    ['а', 0],
    ['аб', 2900],
    ['а', 200],
    ['', 100],
  ] as const) {
    vi.setSystemTime(Date.now() + ms)
    type(text)
  }
  vi.useRealTimers()
  expect(sent('typing')).toHaveLength(2)
})

test('a message that waits for the connection says so', async () => {
  rtRequest.mockReturnValue(new Promise(() => {}))
  useCommunity.setState({ status: { state: 'online' } })
  await show()
  type('раз')
  await press('Enter')
  const waits = () => screen.queryByText(/^Нет связи — сообщение уйдёт/) !== null
  expect(waits()).toBe(false)
  await act(async () => useCommunity.setState({ status: { state: 'offline' } }))
  expect(waits()).toBe(true)
  // The user looks into another chat and comes back.
  await renderPage(<Composer key="other" chat={{ ...chat, id: 'c2' }} onDone={onDone} />)
  expect(waits()).toBe(false)
  await show()
  type('')
  expect(waits()).toBe(true)
})

test('of several files that are pasted at once the first is sent, and the user is told', async () => {
  await show()
  await paste(new File(['x'], '1.png'), new File(['x'], '2.png'))
  expect(rtUpload.mock.calls.map(([{ name }]) => name)).toEqual(['1.png'])
  screen.getByText(/только первый файл/)
})
