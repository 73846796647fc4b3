// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { useSettingsOpen } from '#pages/model/modes'
import { withParts } from '#pages/model/parts/testing'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { GlobalChat, GlobalMessage, GlobalTask } from '#shared/assistant'
import type { DetectedEngine } from '#shared/programs/engines'
import { failureText, RESUME_TEXT } from '#shared/programs/harness'
import { GlobalAgentView } from './global-agent-view.tsx'
import { connectGlobalAgent, useGlobalAgentStore } from './store.ts'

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

test('what the user types has no message drawn anew', async () => {
  const messages = [say('1', 'сделай')]
  await show(messages)
  const draw = vi.spyOn(messages, 'map')
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'а' } })
  expect(draw).not.toHaveBeenCalled()
  await show(messages)
  expect(draw).toHaveBeenCalled()
})

test('a task that still waits for its workspace can be taken back', async () => {
  const yeltGlobalStop = vi.fn(async () => {})
  fakeBridge({ yeltGlobalStop })
  await show([say('1', 'сделай')], [task('r', { state: 'running' }), task('q', { state: 'queued' })])
  await press('Отменить задачи в очереди; переданные продолжат работу')
  expect(yeltGlobalStop).toHaveBeenCalledExactlyOnceWith('c')
})

test('a task names the terminals that hold it up, and only one that asks as waiting for an answer', async () => {
  useStore.setState({ workspaces: [workspace('w', [pane('Вход'), pane('Касса')])] })
  const waits = (paneId: string, error?: string) => ({ paneId, status: 'waiting' as const, event: '', ts: 1, error })
  useAgentStatusStore.getState().applyAll([waits('Вход'), waits('Касса', 'Кончился лимит подписки')])
  const page = await show([say('1', 'сделай')], [task('r', { state: 'running' })])
  expect([...page.querySelectorAll('.global-task button')].slice(1).map(({ textContent }) => textContent)).toEqual([
    '«Вход» ждёт вашего ответа ↗',
    '«Касса» остановился: Кончился лимит подписки ↗',
  ])
})

test('who lacks the program that thinks for YeltoAgent is led to where another one is chosen', async () => {
  fakeBridge({ enginesDetect: async () => [{ id: 'claude', found: false } as DetectedEngine] })
  await show([say('1', 'создай проект'), say('2', 'Claude Code не установлен', { kind: 'error' })])
  await press('Выбрать другой движок')
  expect(useSettingsOpen.getState()).toMatchObject({ open: true, section: 'yelt' })
})

test('a task whose agent has asked something does not seem done', async () => {
  const page = await show(
    [say('1', 'сделай')],
    [task('r', { state: 'done', asks: true }), task('q', { state: 'done' })],
  )
  expect([...page.querySelectorAll('.global-task small')].map(({ textContent }) => textContent)).toEqual([
    'Задал вам вопрос',
    'Готово',
  ])
})

test('an answer that waits for the model can be stopped, and seems no thought', async () => {
  const yeltGlobalStop = vi.fn(async () => {})
  fakeBridge({ yeltGlobalStop })
  const page = await show([say('1', 'сделай')])
  const [chat] = useGlobalAgentStore.getState().chats
  act(() => useGlobalAgentStore.setState({ chats: [{ ...chat!, openReports: ['1'] }] }))
  expect(page.textContent).not.toContain('думает')
  await press('Остановить ответ; переданные задачи продолжат работу')
  expect(yeltGlobalStop).toHaveBeenCalledExactlyOnceWith('c')
})

test('a message leaves the input, and what was typed behind it meanwhile stays', async () => {
  let saved = () => {}
  yeltGlobalSubmit.mockImplementationOnce(() => new Promise((resolve) => (saved = resolve)))
  await show([])
  const input = screen.getByRole<HTMLTextAreaElement>('textbox')
  const type = (value: string) => fireEvent.change(input, { target: { value } })
  type('создай проект')
  await act(async () => void fireEvent.keyDown(input, { key: 'Enter' }))
  type('создай проект и')
  await act(async () => saved())
  expect(input.value).toBe('и')
})

test('what was typed before there was a chat goes into the new one', async () => {
  const chat = { id: 'first', messages: [], tasks: [] } as unknown as GlobalChat
  fakeBridge({
    async yeltGlobalCreate() {
      useGlobalAgentStore.setState({ chats: [chat] })
      return chat
    },
  })
  useGlobalAgentStore.setState({ chats: [], activeId: undefined, busy: [], loaded: true })
  await renderPage(withParts(<GlobalAgentView />))
  const input = screen.getByRole<HTMLTextAreaElement>('textbox')
  fireEvent.change(input, { target: { value: 'создай проект' } })
  await press('Новый чат')
  expect([useGlobalAgentStore.getState().activeId, input.value]).toEqual(['first', 'создай проект'])
})

test('a message that is too long is refused with the reason, not cut', async () => {
  yeltGlobalSubmit.mockRejectedValueOnce(new Error('Введите сообщение до 40 000 символов'))
  await show([])
  const input = screen.getByRole<HTMLTextAreaElement>('textbox')
  // The browser would cut what is pasted, and the rest would be sent.
  expect(input.maxLength).toBe(-1)
  fireEvent.change(input, { target: { value: 'журнал' } })
  await act(async () => void fireEvent.keyDown(input, { key: 'Enter' }))
  expect([input.value, screen.getByText('Введите сообщение до 40 000 символов').isConnected]).toEqual(['журнал', true])
})

test('who is not signed in does so in the chat, and gives the command again', async () => {
  const error = say('2', failureText('claude', { kind: 'login' }), { kind: 'error' })
  await show([say('1', 'создай проект'), error])
  await press('Войти')
  expect(programSignIn).toHaveBeenCalledExactlyOnceWith('claude')
  for (const detail of [1, 2]) fireEvent.click(screen.getByText('Повторить'), { detail })
  expect(yeltGlobalSubmit).toHaveBeenCalledExactlyOnceWith('c', 'создай проект')

  // A report that could not be read is no reason to give its task again.
  const report = say('3', 'готово', { kind: 'workspace-result', requestId: 'r', workspaceId: 'w', workspaceName: 'М' })
  const [chat] = useGlobalAgentStore.getState().chats
  const messages = [chat!.messages[0]!, report, error]
  act(() => useGlobalAgentStore.setState({ chats: [{ ...chat!, messages }] }))
  await press('Повторить')
  expect(yeltGlobalSubmit).toHaveBeenLastCalledWith('c', RESUME_TEXT)
})

test('a page puts what is new to what it has, and asks for the whole when something is missing', async () => {
  const chat = (id: string, ...texts: string[]) =>
    ({
      id,
      title: id,
      messages: texts.map((text) => say(text, text)),
      tasks: [],
      summary: '',
      compactedThrough: 0,
    }) as unknown as GlobalChat
  const rest = { busy: [], contextChars: {} }
  const yeltGlobalGet = vi.fn(async () => ({ chats: [chat('a', '1'), chat('b')], ...rest }))
  const bridge = fakeBridge({ yeltGlobalGet })
  const stop = connectGlobalAgent()
  const shown = () =>
    useGlobalAgentStore.getState().chats.map(({ id, messages }) => id + messages.map(({ text }) => text))
  await vi.waitFor(() => expect(shown()).toEqual(['a1', 'b']))
  bridge.emit('onYeltGlobal', { changed: [{ ...chat('a', '2'), from: 1 }], chatIds: ['a'], ...rest })
  expect(shown()).toEqual(['a1,2'])
  bridge.emit('onYeltGlobal', { changed: [{ ...chat('a', '4'), from: 3 }], chatIds: ['a'], ...rest })
  await vi.waitFor(() => expect(shown()).toEqual(['a1', 'b']))
  expect(yeltGlobalGet).toHaveBeenCalledTimes(2)
  stop()
})
