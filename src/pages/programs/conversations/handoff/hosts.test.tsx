// @vitest-environment happy-dom
import { act, screen, within } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { findPane } from '#pages/model/records'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { respawners } from '#pages/programs/terminal'
import {
  emptyPlan,
  failedHandoff,
  type HandoffPlan,
  type HandoffResult,
  REST_LEFT,
} from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import type { Pane } from '#shared/window/state'
import { useSessionStore } from '../store/store.ts'
import { HandoffHost, requestHandoff, requestTransfer, TransferHost } from './hosts.tsx'

const PLAN: HandoffPlan = {
  ...emptyPlan('c1', { provider: 'codex', level: 'native', verifiedAgainst: '1' }),
  ok: true,
  from: { provider: 'claude', sessionId: 's1', cliVersion: '2.1' },
  messages: 21,
  bytes: 1536,
  reasoningBlocks: 3,
}
const MOVED: HandoffResult = { ok: true, conversationId: 'c2', sessionId: 's2', messages: 21, warnings: [] }

const sessionPlan = vi.fn<() => Promise<HandoffPlan>>()
const write = vi.fn<() => Promise<HandoffResult>>()
const respawn = vi.fn()

beforeEach(() => {
  vi.resetAllMocks()
  sessionPlan.mockResolvedValue(PLAN)
  write.mockResolvedValue(MOVED)
  fakeBridge({ sessionPlan, sessionHandoff: write, sessionTransfer: write })
  useSessionStore.setState(useSessionStore.getInitialState(), true)
  useAgentStatusStore.setState({ statuses: {} })
  useStore.setState({ poppedOut: [] })
  respawners.set('a', respawn)
})

const paneOf = (id: string) => findPane(useStore.getState().workspaces, id)?.pane
const said = () => screen.queryByRole('dialog')?.textContent

/** Closes the only message of its own, and answers what it said. */
async function read() {
  const message = screen.getByRole('alertdialog')
  await act(async () => within(message).getByText('Закрыть').click())
  return message.textContent
}

function setPanes(other: Partial<Pane> = {}) {
  const source = pane('a', { agent: 'claude', agentSessionId: 's1', conversationId: 'c1' })
  useStore.setState({ workspaces: [workspace('w', [source, pane('b', other)])] })
}

async function handOff(provider: ProviderId) {
  setPanes()
  requestHandoff({ workspaceId: 'w', paneId: 'a', conversationId: 'c1', provider })
  await renderPage(<HandoffHost />)
}

async function dropOnto(target: Partial<Pane>) {
  setPanes(target)
  requestTransfer({ from: { paneId: 'a' }, to: { paneId: 'b' } })
  await renderPage(<TransferHost />)
}

test('a failed hand-off stays in the dialog; one that ends after the dialog was closed is applied', async () => {
  await handOff('codex')
  expect(said()).toMatch(/21 сообщение · 2 КБ · Claude 2\.1 → Codex.*не переносятся — 3 блока/)
  write.mockResolvedValueOnce(failedHandoff('c1', 'failed', 'Файл занят'))
  await press('Перенести и перезапустить')
  expect([said(), paneOf('a')?.agent]).toEqual([expect.stringContaining('Файл занят'), 'claude'])

  let answer = (_: HandoffResult) => {}
  write.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  await press('Перенести и перезапустить')
  await press('Переношу…')
  await press('Закрыть')
  await act(async () => answer(MOVED))
  expect(paneOf('a')).toMatchObject({ agent: 'codex', agentSessionId: 's2' })
  expect([write.mock.calls.length, respawn.mock.calls.length, said()]).toEqual([2, 1, undefined])
})

test.each([
  ['has failed', failedHandoff('c1', 'failed', 'Файл занят'), /^Перенос беседы в «a» не выполнен\. Файл занят/],
  ['leaves something behind', { ...MOVED, warnings: [REST_LEFT] }, /^Перенос беседы в «a» выполнен\. Что учесть: /],
])('who has closed the dialog is told that the hand-off %s', async (_, result, text) => {
  await handOff('codex')
  let answer = (_: HandoffResult) => {}
  write.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  await press('Перенести и перезапустить')
  await press('Закрыть')
  await act(async () => answer(result))
  expect(await read()).toMatch(text)
})

test.each([
  ['goes on with the old program keeps it', false, 'claude'],
  ['knew that its agent was at work gets the new one', true, 'codex'],
])('who closes the dialog and %s', async (_, atStart, agent) => {
  const work = () =>
    useAgentStatusStore.setState({ statuses: { a: { paneId: 'a', status: 'working', event: 'PreToolUse', ts: 0 } } })
  if (atStart) work()
  await handOff('codex')
  let answer = (_: HandoffResult) => {}
  write.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  await press('Перенести и перезапустить')
  await press('Закрыть')
  work()
  await act(async () => answer(MOVED))
  expect([paneOf('a')?.agent, respawn.mock.calls.length]).toEqual([agent, atStart ? 1 : 0])
  if (!atStart) expect(await read()).toMatch(/^Перенос беседы в «a» не выполнен\. Пока беседа переносилась/)
})

test('a conversation whose history was rewritten moves as a branch, and a refusal stays in sight beside its new plan', async () => {
  sessionPlan.mockResolvedValue({ ...PLAN, ok: false, rewritten: true, error: 'История изменилась', messages: 0 })
  await handOff('codex')
  expect(said()).toMatch(/История изменилась.*веткой/)
  write.mockImplementationOnce(async () => {
    sessionPlan.mockResolvedValue(PLAN)
    useStore.getState().setPaneConversation('a', 'c3')
    return failedHandoff('c1', 'failed', 'Файл занят')
  })
  await press('Перенести веткой')
  expect(write).toHaveBeenLastCalledWith(expect.objectContaining({ conversationId: 'c1', asBranch: true }))
  expect(said()).toMatch(/21 сообщение.*Файл занят/)
  await press('Перенести и перезапустить')
  expect(write).toHaveBeenLastCalledWith(expect.objectContaining({ conversationId: 'c3', asBranch: undefined }))
  expect(paneOf('a')?.agent).toBe('codex')
})

test('what a branch has lost is told once it has moved: no plan could say it before', async () => {
  sessionPlan.mockResolvedValue({ ...PLAN, ok: false, rewritten: true, error: 'История изменилась', messages: 0 })
  write.mockResolvedValue({ ...MOVED, warnings: ['от ранней части — только сводка'] })
  await handOff('codex')
  await press('Перенести веткой')
  expect(said()).toContain('Что учесть: от ранней части — только сводка.')
})

test('what stayed behind during the hand-off is told, and not what its plan has told already', async () => {
  write.mockResolvedValue({ ...MOVED, warnings: ['вызовы инструментов стали текстом', REST_LEFT] })
  await handOff('codex')
  await press('Перенести и перезапустить')
  expect(said()).toContain(`Что учесть: ${REST_LEFT}.`)
})

test('a hand-off says that it cuts off the answer of an agent at work', async () => {
  useAgentStatusStore.setState({ statuses: { a: { paneId: 'a', status: 'working', event: 'PreToolUse', ts: 0 } } })
  await handOff('codex')
  expect(said()).toContain('незаконченный ответ прервётся')
})

test.each([
  ['Перенести и перезапустить', 'node'],
  ['Без истории', 'python'],
])('«%s» asks first when the agent has left %s running in the pane', async (button, job) => {
  fakeBridge({ sessionPlan, sessionHandoff: write, ptyJob: async () => job })
  await handOff('codex')
  await press(button)
  const question = screen.getByRole('alertdialog')
  expect(question.textContent).toContain(`«a» ещё выполняется ${job}`)
  await act(async () => within(question).getByText('Отмена').click())
  expect([paneOf('a')?.agent, write.mock.calls, respawn.mock.calls]).toEqual(['claude', [], []])
})

test('without history the pane leaves its conversation behind', async () => {
  await handOff('opencode')
  await press('Без истории')
  expect(paneOf('a')).toMatchObject({ agent: 'custom', customCommand: 'opencode', engineId: 'opencode' })
  expect(paneOf('a')?.conversationId).not.toBe('c1')
  expect([write.mock.calls.length, respawn.mock.calls.length]).toEqual([0, 1])
})

test.each<[Partial<Pane>, RegExp]>([
  [{}, /копия — панель станет панелью Claude\.(?!.*закроется)/],
  [{ agent: 'codex', conversationId: 'c9' }, /копия в Codex\..*текущая беседа «b» закроется/],
  [{ agent: 'claude' }, /её копия\./],
  [{ agent: 'custom', customCommand: 'aider' }, /копия в Другой CLI\./],
  [{ agent: 'browser' }, /Перенос не выполнен/],
])('a drop onto %o', async (target, text) => {
  await dropOnto(target)
  expect(said()).toMatch(text)
})

test.each([
  ['restarts it and comes forward', true, undefined, [['w']]],
  ['does not restart it', false, expect.stringContaining('«b» открыт в другом окне'), []],
])('a copy goes into the target pane, and the window that shows it %s', async (_, restarts, told, raised) => {
  const raiseWorkspace = vi.fn()
  const paneRelaunch = vi.fn(async () => restarts)
  fakeBridge({ sessionPlan, sessionTransfer: write, paneRelaunch, raiseWorkspace })
  await dropOnto({})
  useStore.setState({ poppedOut: ['w'] })
  await press('Перенести и перезапустить «b»')
  expect(paneOf('b')).toMatchObject({ agent: 'claude', agentSessionId: 's2', conversationId: 'c2' })
  expect(paneOf('a')).toMatchObject({ agentSessionId: 's1', conversationId: 'c1' })
  expect(paneRelaunch).toHaveBeenCalledExactlyOnceWith('b')
  expect([said(), raiseWorkspace.mock.calls]).toEqual([told, raised])
})

test('a program that was told nothing of its copy does not pass for one that knows it', async () => {
  const warnings = ['команда CLI неизвестна']
  write.mockResolvedValue({ ...MOVED, provider: 'generic', patch: { agent: 'custom' }, warnings })
  respawners.set('b', respawn)
  await dropOnto({ agent: 'custom', customCommand: 'aider' })
  await press('Перенести и перезапустить «b»')
  expect(said()).toContain('Программа ещё не знает о беседе. команда CLI неизвестна.')
})

test('an empty conversation is not copied', async () => {
  sessionPlan.mockResolvedValue({ ...PLAN, messages: 0 })
  await dropOnto({})
  expect(said()).toContain('переносить нечего')
  await press('Понятно')
  expect(paneOf('b')?.agent).toBe('shell')
})
