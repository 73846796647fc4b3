// @vitest-environment happy-dom

import { act } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import type { ChatMeta } from '#shared/programs/chats'
import type { TeammateAgent } from '#shared/team/teammates'
import { agent, agentChat as chat, freshAgents } from './testing.ts'

const chatUpdate = vi.fn(async () => null)
const chatDelete = vi.fn(async () => {})
const agentCreate = vi.fn(async () => agent('new'))
const agentUpdate = vi.fn(async (): Promise<TeammateAgent | null> => null)
const agentDelete = vi.fn(async () => {})
const agentsList = vi.fn((): Promise<TeammateAgent[]> => new Promise(() => {}))

let stores: Awaited<ReturnType<typeof freshAgents>>
let main: FakeBridge
const store = () => stores.useAgents.getState()
const names = () => store().agents.map(({ name }) => name)
const kept = (key: string) => localStorage.getItem(`yelto.${key}`)

/** A page that has these agents and chats, and remembers things from before. */
async function openPage({ memory = {}, chats = [] }: { memory?: Record<string, string>; chats?: ChatMeta[] } = {}) {
  for (const [key, value] of Object.entries(memory)) localStorage.setItem(`yelto.${key}`, value)
  stores = await freshAgents()
  stores.initAgents()
  main.emit('onAgentsChanged', [agent('a'), agent('b')])
  stores.useChatMetas.getState().setAll(chats)
}

beforeEach(() => {
  localStorage.clear()
  document.body.textContent = ''
  vi.clearAllMocks()
  main = fakeBridge({ agentsList, agentCreate, agentUpdate, agentDelete, chatUpdate, chatDelete })
})

test('a remembered agent is there again with its chat, and dropped by a list that lacks it', async () => {
  await openPage({ memory: { activeAgent: 'b', 'agentChat.b': 'c1' } })
  expect(store()).toMatchObject({ activeId: 'b', activeChat: { b: 'c1' } })
  main.emit('onAgentsChanged', [agent('a')])
  expect([store().activeId, kept('activeAgent')]).toEqual([null, null])
})

test('a new agent whose list came first is there once, selected, with the form closed', async () => {
  await openPage()
  agentCreate.mockImplementationOnce(async () => {
    main.emit('onAgentsChanged', [agent('new')])
    return agent('new')
  })
  store().startCreate()
  await store().create({ name: 'new' })
  expect(store()).toMatchObject({ activeId: 'new', creating: false, agents: [{ id: 'new' }] })
})

test.each([
  ['refuses', async () => Promise.reject(new Error('нет места'))],
  ['knows no such agent', async () => null],
])('a change shows at once and is taken back when the main process %s', async (_, answer) => {
  await openPage()
  agentUpdate.mockImplementationOnce(answer)
  const updating = store().update('a', { name: 'Другое', model: undefined })
  expect(names()).toEqual(['Другое', 'b'])
  expect([await act(() => updating), names()]).toEqual([undefined, ['a', 'b']])
})

test('why an agent could not be made is told', async () => {
  await openPage()
  agentCreate.mockRejectedValueOnce(new Error('агентов уже 100 — удалите лишних'))
  await act(async () => void (await store().create({ name: 'new' })))
  expect(document.body.textContent).toContain('Агент не создан: агентов уже 100 — удалите лишних')
})

test('an agent that could not be deleted comes back, and the reason is told', async () => {
  await openPage({ memory: { activeAgent: 'a', 'agentChat.a': 'c1' } })
  agentsList.mockResolvedValueOnce([agent('a'), agent('b')])
  agentDelete.mockRejectedValueOnce(new Error('файлы дома заняты'))
  const removing = store().remove('a')
  expect([names(), store().activeId]).toEqual([['b'], null])
  await act(() => removing)
  expect([names(), kept('agentChat.a')]).toEqual([['a', 'b'], 'c1'])
  expect(document.body.textContent).toContain('Агент не удалён: файлы дома заняты')
})

test('the chat that was deleted gives its place to the newest other one of the agent', async () => {
  await openPage({
    chats: [chat('old', 'a', { updatedAt: 1 }), chat('shown', 'a'), chat('new', 'a', { updatedAt: 9 }), chat('x', 'b')],
  })
  store().openChat('a', 'shown')
  store().deleteChat('shown')
  expect([store().activeChat.a, kept('agentChat.a'), chatDelete.mock.calls]).toEqual(['new', 'new', [['shown']]])
  store().deleteChat('new')
  store().deleteChat('old')
  expect([store().activeChat.a, kept('agentChat.a')]).toEqual([null, null])
})

test('an unread chat is read once it is opened; a blank title changes nothing', async () => {
  await openPage({ chats: [chat('c', 'a', { unread: true })] })
  store().openChat('a', 'c')
  store().openChat('a', 'c')
  store().renameChat('c', '  ')
  store().renameChat('c', ' Релиз ')
  expect(chatUpdate.mock.calls).toEqual([
    ['c', { unread: false }],
    ['c', { title: 'Релиз' }],
  ])
})

test('the summary of an agent is that of its most pressing chat, with the newest text', () => {
  const { summarizeAgent } = stores
  expect(summarizeAgent([])).toEqual({
    working: 0,
    needsYou: 0,
    unread: 0,
    lastText: '',
    lastAt: 0,
    status: 'idle',
  })
  const chats = [
    chat('1', 'a', { status: 'error', unread: true, updatedAt: 5, lastText: 'первый' }),
    chat('2', 'a', { status: 'needs_you', updatedAt: 5, lastText: 'второй' }),
    chat('3', 'a', { status: 'working', updatedAt: 4 }),
  ]
  expect(summarizeAgent(chats)).toMatchObject({ working: 1, needsYou: 1, unread: 1, lastText: 'первый', lastAt: 5 })
  const statuses = [chats, chats.toSpliced(1, 1), chats.slice(0, 1)].map((some) => summarizeAgent(some).status)
  expect(statuses).toEqual(['needs_you', 'working', 'error'])
})
