// @vitest-environment happy-dom

import { act } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { withParts } from '#pages/model/parts/testing'
import type { GlobalChat, GlobalMessage, GlobalTask } from '#shared/assistant'
import { failureText, RESUME_TEXT } from '#shared/programs/harness'
import { GlobalAgentView } from './global-agent-view.tsx'
import { useGlobalAgentStore } from './store.ts'

const yeltGlobalSubmit = vi.fn(async () => {})
const programSignIn = vi.fn(async () => ({ ok: true as const }))

const say = (id: string, text: string, more: object = { kind: 'user' }) =>
  ({ id, at: 1, text, ...more }) as GlobalMessage
const task = (id: string, more: Partial<GlobalTask>): GlobalTask => {
  return { id, workspaceId: 'w', workspaceName: 'Магазин', text: `задача ${id}`, state: 'failed', ...more }
}
const show = (messages: GlobalMessage[], tasks: GlobalTask[] = []) => {
  const times = { createdAt: 1, updatedAt: 1 }
  const chat: GlobalChat = { id: 'c', title: 'Чат', messages, tasks, summary: '', compactedThrough: 0, ...times }
  useGlobalAgentStore.setState({ chats: [chat], activeId: 'c', busy: [], loaded: true })
  return renderPage(withParts(<GlobalAgentView />))
}

beforeEach(() => {
  vi.clearAllMocks()
  fakeBridge({ yeltGlobalSubmit, programSignIn })
})

test('a task stands where it was given, also one of an older version', async () => {
  const report = { kind: 'workspace-result', requestId: 'old', workspaceId: 'w', workspaceName: 'Магазин' }
  const page = await show(
    [say('1', 'вчера'), say('2', 'отчёт', report), say('3', 'сегодня'), say('4', 'ответ', { kind: 'assistant' })],
    [task('old', {}), task('new', { after: '3' })],
  )
  expect(page.textContent).toMatch(/вчера.*задача old.*отчёт.*сегодня.*задача new.*ответ/)
})

test('who is not signed in does so in the chat, and gives the command again', async () => {
  const error = say('2', failureText('claude', { kind: 'login' }), { kind: 'error' })
  await show([say('1', 'создай проект'), error])
  await press('Войти')
  expect(programSignIn).toHaveBeenCalledExactlyOnceWith('claude')
  await press('Повторить')
  expect(yeltGlobalSubmit).toHaveBeenCalledExactlyOnceWith('c', 'создай проект')

  // A report that could not be read is no reason to give its task again.
  const report = say('3', 'готово', { kind: 'workspace-result', requestId: 'r', workspaceId: 'w', workspaceName: 'М' })
  const [chat] = useGlobalAgentStore.getState().chats
  const messages = [chat!.messages[0]!, report, error]
  act(() => useGlobalAgentStore.setState({ chats: [{ ...chat!, messages }] }))
  await press('Повторить')
  expect(yeltGlobalSubmit).toHaveBeenLastCalledWith('c', RESUME_TEXT)
})
