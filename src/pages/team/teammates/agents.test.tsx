// @vitest-environment happy-dom

import { act, fireEvent, screen, within } from '@testing-library/react'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { watchKeyboard } from '#pages/kit/keyboard'
import { press, renderPage } from '#pages/kit/ui/testing'
import { useChatMetas, useChatSessions } from '#pages/model/chats'
import { useChromeStore } from '#pages/model/modes'
import { withParts } from '#pages/model/parts/testing'
import { initAgents, useAgents } from '#pages/model/teammates'
import { agent, agentChat } from '#pages/model/teammates/testing'
import { useStore } from '#pages/model/workspaces'
import { workspace } from '#pages/model/workspaces/testing'
import type { ChatMeta, ChatSendInput } from '#shared/programs/chats'
import type { AgentCardDraft, AgentPatch, TeammateAgent } from '#shared/team/teammates'
import { AgentMode } from './screen/agent-mode.tsx'
import { modeAfterPlan } from './screen/mode-after-plan.ts'
import { SidebarAgents } from './sidebar/sidebar-agents.tsx'

let main: FakeBridge
let stored: TeammateAgent
const agentUpdate = vi.fn(async (_: string, patch: AgentPatch) => {
  stored = { ...stored, ...patch, memoryBudgetTokens: Math.min(20_000, patch.memoryBudgetTokens ?? 0) } as TeammateAgent
  main.emit('onAgentsChanged', [stored])
  return stored
})
const chatSend = vi.fn(async (_: ChatSendInput) => ({ ok: true as const, turnId: 't' }))

const agentChatCreate = vi.fn(async () => agentChat('c', 'a'))

/** Lets all that the step leads to happen. */
const announce = (...agents: TeammateAgent[]) => act(async () => main.emit('onAgentsChanged', agents))
const field = (name: string) => screen.getByLabelText<HTMLInputElement>(name)
const type = (name: string, value: string) => fireEvent.change(field(name), { target: { value } })

beforeEach(() => {
  vi.clearAllMocks()
  localStorage.clear()
  stored = agent('a', { model: 'opus', engine: 'opencode' })
  main = fakeBridge({ agentsList: () => new Promise(() => {}), agentUpdate, agentChatCreate, chatSend })
  useChatMetas.setState({ metas: [], loaded: true })
  useChatSessions.setState({ drafts: {}, attachments: {}, views: {}, lastError: {} })
  useChromeStore.setState({ agentSurface: 'team' })
  useAgents.setState({ activeId: null, activeChat: {}, creating: false, page: 'chat' })
  initAgents()()
  useAgents.getState().setAll([stored])
  initAgents()
})

test('the form follows the stored agent until the user edits it, and sends what was cleared', async () => {
  await renderPage(withParts(<AgentMode />))
  await press(/^Настройки, память и скиллы/)
  stored = { ...stored, name: 'Из другого окна' }
  await announce(stored)
  expect(field('Имя').value).toBe('Из другого окна')
  type('Имя', ' Марфа ')
  type('Память в промпте', '25000')
  type('Модель', '')
  await announce({ ...stored, brief: 'Новый бриф' })
  expect([field('Имя').value, field('Бриф').value]).toEqual([' Марфа ', 'Новый бриф'])
  await act(async () => void field('Память в промпте').dispatchEvent(new Event('change')))
  agentUpdate.mockRejectedValueOnce(new Error('нет места'))
  await press('Сохранить')
  expect([field('Имя').value, !!screen.getByText('Не удалось сохранить')]).toEqual(['Марфа', true])
  await press('Закрыть')
  await press('Сохранить')
  expect(screen.getByText('Сохранено')).toBeTruthy()
  const [, patch] = agentUpdate.mock.calls[1]!
  expect(patch).toMatchObject({ name: 'Марфа', engine: 'opencode', brief: 'Новый бриф', memoryBudgetTokens: 20_000 })
  expect([Object.keys(patch).includes('model'), patch.model, 'home' in patch]).toEqual([true, undefined, false])
  type('Имя', 'Другая')
  expect(screen.queryByText('Сохранено')).toBeNull()
  await press('Вернуть')
  expect([field('Имя').value, field('Память в промпте').value]).toEqual(['Марфа', '20000'])
})

test('another engine does not get the model of the one before', async () => {
  stored = agent('a', { model: 'opus', engine: 'claude' })
  await renderPage(withParts(<AgentMode />))
  await announce(stored)
  await press(/^Настройки, память и скиллы/)
  await act(async () => screen.getByRole('radio', { name: 'Claude Code' }).click())
  expect(field('Модель').value).toBe('opus')
  await act(async () => screen.getByRole('radio', { name: 'Codex' }).click())
  expect(field('Модель').value).toBe('')
})

test('a card that is being written waits until it is stored or given up', async () => {
  await renderPage(withParts(<AgentMode />))
  await act(async () => useAgents.getState().startCreate())
  type('Имя', 'Марфа')
  type('Бриф', 'Ты проверяешь релизы.')
  await act(async () => useAgents.getState().select('a'))
  await act(async () => useAgents.getState().startCreate())
  expect([field('Имя').value, field('Бриф').value]).toEqual(['Марфа', 'Ты проверяешь релизы.'])
  await press('Отмена')
  await act(async () => useAgents.getState().startCreate())
  expect(field('Бриф').value).toBe('')
})

/** The user begins a new agent, and has a model think up its card; it comes when the returned function is called. */
async function wishForAgent() {
  let answer = (_: AgentCardDraft) => {}
  fakeBridge({ agentDraft: () => new Promise<AgentCardDraft>((resolve) => (answer = resolve)) })
  useAgents.getState().startCreate()
  await renderPage(withParts(<AgentMode />))
  type('Имя', 'Бот')
  type('Описание агента', 'QA')
  await press('Черновик имени, брифа и морды')
  return () => act(async () => answer({ name: 'Марфа', brief: 'Тестируешь.', face: stored.face }))
}

test('a card that a model thinks up replaces nothing that is written meanwhile, and waits for who looks elsewhere', async () => {
  const answer = await wishForAgent()
  type('Бриф', 'Проверяешь релизы.')
  await renderPage(null)
  await answer()
  await renderPage(withParts(<AgentMode />))
  const texts = ['Имя', 'Бриф', 'Описание агента'].map((name) => field(name).value)
  expect(texts).toEqual(['Марфа', 'Проверяешь релизы.', 'QA'])
  await press('Отмена')
})

test('a card that comes after the new agent was given up is not that of the next one', async () => {
  const answer = await wishForAgent()
  await press('Отмена')
  await answer()
  await act(async () => useAgents.getState().startCreate())
  expect([field('Имя').value, field('Описание агента').value]).toEqual(['', ''])
})

test('a colleague gets to know the open project', async () => {
  useStore.setState({ workspaces: [workspace('w', [], { name: 'Магазин', root: '/shop' })], activeWorkspaceId: 'w' })
  onTestFinished(() => useStore.setState({ workspaces: [], activeWorkspaceId: undefined }))
  await renderPage(withParts(<AgentMode />))
  await press('Добавить «Магазин»')
  expect(agentUpdate).toHaveBeenCalledExactlyOnceWith('a', { places: ['/shop'] })
  expect(screen.queryByText(/не видит ни одного проекта/)).toBeNull()
  await act(async () => useAgents.getState().startCreate())
  expect(screen.getByText('/shop')).toBeTruthy()
  await press('Убрать папку')
  await press('Магазин')
  expect(screen.getByText('/shop')).toBeTruthy()
})

test('a first message that finds no chat returns into the input', async () => {
  await renderPage(withParts(<AgentMode />))
  type('Сообщение', 'проверь релиз')
  agentChatCreate.mockRejectedValueOnce(new Error('у агента уже 200 чатов — удалите старые'))
  await press('Отправить')
  expect(screen.getByText('Не удалось начать чат. Попробуйте ещё раз.')).toBeTruthy()
  expect(field('Сообщение').value).toBe('проверь релиз')
  await press('Отправить')
  const options = { model: 'opus', permissionMode: 'acceptEdits' }
  expect(chatSend.mock.calls).toMatchObject([[{ chatId: 'c', text: 'проверь релиз', ...options }]])
  expect(useAgents.getState().activeChat).toEqual({ a: 'c' })
})

test('a new chat keeps the mode that the user has chosen, and the one for after the plan, also when its first message comes back', async () => {
  await renderPage(withParts(<AgentMode />))
  await announce(agent('a', { engine: 'claude', access: 'full' }))
  const modes: unknown[] = []
  fakeBridge({
    agentChatCreate,
    async chatUpdate(_, { permissionMode }) {
      modes.push(permissionMode)
      return agentChat('c', 'a', { permissionMode })
    },
    chatSend: async () => ({ ok: false, error: 'Запуск агента прерван' }),
  })
  await press(/^Права/)
  await act(async () => screen.getByRole('menuitemradio', { name: /^спрашивать/ }).click())
  await press('План')
  type('Сообщение', 'проверь релиз')
  await press('Отправить')
  expect(modes).toEqual(['default', 'plan'])
})

test('what the user adds while his first chat is made goes on in that', async () => {
  await renderPage(withParts(<AgentMode />))
  const { attach } = useChatSessions.getState()
  act(() => attach('agent:a', ['/a.png']))
  let make = (_: ChatMeta) => {}
  agentChatCreate.mockReturnValueOnce(new Promise((resolve) => (make = resolve)))
  let keep = (_: ChatMeta) => {}
  fakeBridge({ agentChatCreate, chatSend, chatUpdate: () => new Promise((resolve) => (keep = resolve)) })
  await press('План')
  await press('Отправить')
  type('Сообщение', 'и')
  act(() => attach('agent:a', ['/b.txt']))
  await act(async () => make(agentChat('c', 'a')))
  type('Сообщение', `${field('Сообщение').value} ещё`)
  await act(async () => keep(agentChat('c', 'a')))
  expect(chatSend.mock.calls).toMatchObject([[{ chatId: 'c', attachments: ['/a.png'] }]])
  expect([field('Сообщение').value, !!screen.queryByText('a.png'), !!screen.queryByText('b.txt')]).toEqual([
    'и ещё',
    false,
    true,
  ])
})

test('who types at once has the keyboard in the new chat, however long it takes to make it', async () => {
  onTestFinished(watchKeyboard())
  useAgents.setState({ activeChat: { a: 'old' } })
  useChatMetas.setState({ metas: [agentChat('old', 'a')] })
  await renderPage(withParts(<AgentMode />))
  let make = (_: ChatMeta) => {}
  agentChatCreate.mockReturnValueOnce(new Promise((resolve) => (make = resolve)))
  await press('Новый чат')
  const before = field('Сообщение')
  fireEvent.keyDown(before, { key: 'п' })
  await act(async () => make(agentChat('c', 'a')))
  expect(field('Сообщение')).not.toBe(before)
  expect(document.activeElement).toBe(field('Сообщение'))
})

test('who writes before the chats are read goes on in the one that was open last', async () => {
  useAgents.setState({ activeChat: { a: 'last' } })
  useChatMetas.setState({ loaded: false })
  await renderPage(withParts(<AgentMode />))
  expect(screen.queryByLabelText('Сообщение')).toBeNull()
  await act(async () => useChatMetas.getState().setAll([agentChat('last', 'a')]))
  type('Сообщение', 'а теперь тесты')
  await press('Отправить')
  expect(chatSend.mock.calls).toMatchObject([[{ chatId: 'last' }]])
})

test('a chat that a routine begins does not get the first message of the user', async () => {
  await renderPage(withParts(<AgentMode />))
  type('Сообщение', 'проверь')
  await act(async () => useChatMetas.setState({ metas: [agentChat('routine', 'a')] }))
  expect(field('Сообщение').value).toBe('проверь')
  agentChatCreate.mockRejectedValueOnce(new Error('нет места'))
  await press('Отправить')
  expect(field('Сообщение').value).toBe('проверь')
  await act(async () => type('Сообщение', ''))
  expect(useAgents.getState().activeChat).toEqual({ a: 'routine' })
})

test('the user can keep the report of a routine, which would be removed some time after he has read it', async () => {
  const chatUpdate = vi.fn(async () => null)
  main = fakeBridge({ chatUpdate })
  useChatMetas.setState({ metas: [agentChat('report', 'a', { title: 'Сводка', routineRunId: 'run' })] })
  await renderPage(withParts(<AgentMode />))
  const choose = async (name: string) => {
    fireEvent.contextMenu(screen.getByRole('button', { name: /Сводка/ }))
    await act(async () => screen.getByRole('menuitem', { name }).click())
  }
  await choose('Закрепить')
  await choose('Открепить')
  expect(chatUpdate.mock.calls).toEqual([
    ['report', { pinned: true }],
    ['report', { pinned: false }],
  ])
})

const NOW = Date.now()
const chats: [string, Partial<ChatMeta>[], string][] = [
  ['who waits before who works', [{ status: 'working' }, { status: 'needs_you' }], 'Ждёт вас'],
  ['how many work', [{ status: 'working' }, { status: 'working' }, { status: 'error' }], '2'],
  ['a failure', [{ status: 'error' }, {}], 'Ошибка'],
  ['no failure of last week', [{ status: 'error' }, { updatedAt: NOW }], 'сейчас'],
  ['the age of the last change', [{ updatedAt: NOW }], 'сейчас'],
  ['nothing without chats', [], ''],
]
test.each(chats)('a row of the team tells %s', async (_, some, told) => {
  vi.useFakeTimers({ toFake: ['Date'], now: NOW })
  onTestFinished(() => void vi.useRealTimers())
  useChatMetas.setState({ metas: some.map((more, index) => agentChat(String(index), 'a', more)) })
  const page = await renderPage(withParts(<SidebarAgents />))
  expect(page.querySelector('.ui-row-slot')?.textContent).toBe(told)
})

test.each([
  ['full', { permissionMode: 'default' }, 'default'],
  ['full', { permissionMode: 'plan', modeBeforePlan: 'acceptEdits' }, 'acceptEdits'],
  ['full', { permissionMode: 'plan' }, 'bypassPermissions'],
  ['read', { permissionMode: 'plan' }, 'default'],
] as const)('with %s access, a plan of a chat with %j is carried out as %s', (access, modes, expected) => {
  expect(modeAfterPlan({ access }, agentChat('c', 'a', modes))).toBe(expected)
})

test('pinned agents stand apart, and only beside others', async () => {
  await renderPage(withParts(<SidebarAgents />))
  await announce(agent('a', { pinned: true }), agent('b'))
  const team = within(screen.getByRole('navigation', { name: 'Команда' }))
  expect(team.getAllByRole('list').map((list) => list.childElementCount)).toEqual([1, 1])
  expect(team.queryByText('Остальные')).toBeTruthy()
  await announce(agent('a', { pinned: true }))
  expect(team.queryByText('Остальные')).toBeNull()
})
