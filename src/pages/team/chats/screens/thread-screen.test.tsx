// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { useChatMetas, useChatSessions } from '#pages/model/chats'
import { stamped, thread } from '#pages/model/chats/testing'
import { type ChatEventBody, type ChatSendInput, reduceChatEvents } from '#shared/programs/chats'
import { ThreadScreen } from './thread-screen.tsx'

const PLAN: ChatEventBody[] = [
  { type: 'turn.start', turnId: 't', text: 'вопрос' },
  { type: 'plan.revision', turnId: 't', revision: 1, text: 'шаги' },
  { type: 'turn.end', turnId: 't', status: 'ok' },
]

test.each([
  [{}, 'acceptEdits'],
  [{ permissionMode: 'default' }, 'default'],
  [{ permissionMode: 'bypassPermissions' }, 'bypassPermissions'],
  [{ permissionMode: 'plan' }, 'acceptEdits'],
  [{ permissionMode: 'plan', modeBeforePlan: 'default' }, 'default'],
])('a plan of a thread with %j is carried out as %s', async (modes, permissionMode) => {
  const chatSend = vi.fn(async (_: ChatSendInput) => ({ ok: true as const, turnId: 't' }))
  fakeBridge({ chatSend, enginesDetect: () => new Promise(() => {}) })
  const chat = thread('c', modes)
  useChatMetas.getState().setAll([chat])
  const events = PLAN.map((event) => stamped(event))
  useChatSessions.setState({ views: { c: reduceChatEvents('c', events) }, open: async () => {} })
  await renderPage(<ThreadScreen thread={chat} />)
  await act(async () => screen.getByRole('button', { name: 'Реализовать' }).click())
  expect(chatSend.mock.calls).toMatchObject([[{ chatId: 'c', permissionMode }]])
})

test('whoever types his answer into the field of the chat, and not into the card that asks, reads where to give it', async () => {
  fakeBridge({ enginesDetect: () => new Promise(() => {}) })
  const chat = thread('c')
  useChatMetas.getState().setAll([chat])
  const subject = { kind: 'command', toolName: 'Bash', title: 'Выполнить команду', detail: 'ls' } as const
  const events: ChatEventBody[] = [
    { type: 'turn.start', turnId: 't', text: 'вопрос' },
    { type: 'permission.request', turnId: 't', requestId: 'r', ...subject },
    { type: 'permission.resolved', requestId: 'r', decision: { behavior: 'allow' }, by: 'human' },
  ]
  const showUpTo = (count: number) => {
    const views = {
      c: reduceChatEvents(
        'c',
        events.slice(0, count).map((event) => stamped(event)),
      ),
    }
    useChatSessions.setState({ views, drafts: { c: 'да' }, open: async () => {} })
  }
  showUpTo(2)
  await renderPage(<ThreadScreen thread={chat} />)
  const pressEnter = () => act(async () => void fireEvent.keyDown(screen.getByLabelText('Сообщение'), { key: 'Enter' }))
  await pressEnter()
  screen.getByText(/^Агент ждёт вашего ответа/)
  await act(async () => showUpTo(3))
  await pressEnter()
  screen.getByText(/^Агент ещё отвечает/)
})

test('a chat that could not be read does not pass for an empty one, and is read again', async () => {
  const events = PLAN.map((event) => stamped(event))
  const chat = thread('unread')
  const journal = { meta: chat, events, truncated: false, live: false }
  const chatLoad = vi.fn(async () => journal).mockRejectedValueOnce(new Error('Исполнитель не запустился'))
  fakeBridge({ chatLoad, enginesDetect: () => new Promise(() => {}) })
  useChatMetas.getState().setAll([chat])
  useChatSessions.setState({ open: useChatSessions.getInitialState().open })
  await renderPage(<ThreadScreen thread={chat} />)
  expect(screen.queryByText('О чём поговорим?')).toBeNull()
  screen.getByText('Исполнитель не запустился')
  await act(async () => screen.getByRole('button', { name: 'Повторить' }).click())
  screen.getByText('вопрос')
  expect(screen.queryByText('Исполнитель не запустился')).toBeNull()
})
