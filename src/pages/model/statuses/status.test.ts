// @vitest-environment happy-dom

import { screen } from '@testing-library/react'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press } from '#pages/kit/ui/testing'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { type AgentStatusEvent, START_QUESTION } from '#shared/programs/harness'
import { cleanAnswer } from './activity.ts'
import { initAgentStatuses, useAgentStatusStore } from './store.ts'
import { mayRestart } from './terminal-program.ts'
import { confirmArchive, workspaceStatus, workspaceStatusCounts, workspaceTitle } from './workspace-status.ts'

const store = () => useAgentStatusStore.getState()
const event = (
  status: AgentStatusEvent['status'],
  ts: number,
  more: Partial<AgentStatusEvent> = {},
): AgentStatusEvent => ({
  paneId: 'a',
  status,
  event: 'Heuristic',
  ts,
  ...more,
})

beforeEach(() => store().applyAll([]))

test('repeated events change nothing, unless they begin or complete a turn', () => {
  store().apply(event('working', 1))
  const before = store().statuses
  store().apply(event('working', 2))
  expect(store().statuses).toBe(before)
  store().apply(event('working', 3, { event: 'UserPromptSubmit' }))
  expect(store().statuses.a?.ts).toBe(3)
  store().apply(event('working', 4, { error: 'нет сети' }))
  expect(store().statuses.a?.ts).toBe(4)
})

test('a pane finishes when it turns idle, not when its answer is reported', () => {
  store().apply(event('working', 1))
  store().apply(event('idle', 5))
  store().apply(event('idle', 9, { completion: { id: 'x', text: 'Готово', agent: 'claude' } }))
  expect(store().finishedAt.a).toBe(5)
  expect(store().statuses.a?.completion?.text).toBe('Готово')
})

test('follows the main process: what is known, what changes, and panes that end; terminals hold the window', async () => {
  const main = fakeBridge({ agentStatuses: async () => [event('waiting', 1)] })
  onTestFinished(initAgentStatuses())
  await Promise.resolve()
  expect(store().statuses.a?.status).toBe('waiting')
  const closes = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  useStore.setState({ workspaces: [workspace('w', [pane('a')]), { ...workspace('x', [pane('b')]), archived: true }] })
  expect(closes()).toBe(false)
  useStore.getState().removePane('w', 'a')
  expect(closes()).toBe(true)
  main.emit('onPtyExit', { paneId: 'a', exitCode: 0 })
  expect(store()).toMatchObject({ statuses: {}, finishedAt: {} })
})

test('a pane that asked something before its program started has finished nothing', () => {
  store().apply(event('waiting', 1, { event: START_QUESTION }))
  expect(store().statuses.a?.status).toBe('waiting')
  store().apply(event('idle', 2, { event: START_QUESTION }))
  expect(store()).toMatchObject({ statuses: {}, finishedAt: {} })
})

test('counts panes, those without a status too', () => {
  const statuses = { a: 'working', b: event('waiting', 1), c: 'idle' } as const
  expect(workspaceStatusCounts(statuses, ['a', 'b', 'c', 'd'])).toEqual({ working: 1, waiting: 1, idle: 1, total: 4 })
  expect(workspaceStatus(statuses, ['a', 'c'])).toBe('working')
  expect(workspaceStatus(statuses, ['d'])).toBeUndefined()
})

test.each([
  [{ waiting: 1, working: 2, idle: 3, total: 8 }, 'Ждёт ответа: 1 из 8 · работают: 2 из 8 · закончили: 3'],
  [{ waiting: 0, working: 1, idle: 1, total: 2 }, 'Работает: 1 из 2 · закончили: 1'],
  [{ waiting: 0, working: 0, idle: 2, total: 2 }, 'Закончили: 2 из 2'],
  [undefined, 'Агент работает'],
])('names the counts %o', (counts, title) => expect(workspaceTitle('working', counts)).toBe(title))

test('an answer becomes one short line', () => {
  expect(cleanAnswer('⏺  Готово:\n\n  всё -- зелёное ')).toBe('Готово: всё -- зелёное')
  expect(cleanAnswer('а'.repeat(500))).toHaveLength(240)
})

test.each<[string, AgentStatusEvent['status'] | undefined, string | undefined, RegExp | undefined]>([
  ['an agent at work', 'working', '', /агенты ещё работают или ждут вас \(1\)/],
  ['both', 'working', 'node', /ждут вас \(1\).*«a» ещё выполняется node/],
  ['a program in a terminal', undefined, 'node', /«b» ещё выполняется node/],
  ['terminals that nobody could look into', undefined, undefined, /Не удалось узнать, .* в панелях «a», «b»/],
  ['nothing at work', 'idle', '', undefined],
])('an archive with %s', async (_, status, program, question) => {
  fakeBridge({ ptyJob: async () => program })
  if (status) store().apply(event(status, 1))
  const answer = confirmArchive(workspace('w', [pane('a', { agent: 'claude' }), pane('b')]))
  if (question) {
    const dialog = await screen.findByRole('alertdialog')
    expect(dialog.textContent).toMatch(question)
    await press('Отмена')
  }
  expect(await answer).toBe(!question)
})

test.each([
  ['the training that its agent watches over', 'python'],
  ['nothing but the turn of its agent, of which the caller tells', ''],
])('a restart that would end %s', async (_, program) => {
  fakeBridge({ ptyJob: async () => program })
  useStore.setState({ workspaces: [workspace('w', [pane('a', { agent: 'claude' })])] })
  store().apply(event('working', 1))
  const answer = mayRestart('a')
  if (program) {
    expect((await screen.findByRole('alertdialog')).textContent).toContain(`«a» ещё выполняется ${program}.`)
    await press('Отмена')
  }
  expect(await answer).toBe(!program)
})
