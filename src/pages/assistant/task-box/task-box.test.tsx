// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { withParts } from '#pages/model/parts/testing'
import { workspace } from '#pages/model/workspaces/testing'
import type { WorkspaceAgentView } from '#shared/assistant'
import { useYeltBar } from '../dock/bar.ts'
import { WorkspaceTask } from './task-box.tsx'

const route = { kind: 'route', id: 'r', at: 1, paneId: 'p', title: 'Тесты', agent: 'claude', text: 'проверь' }

test.each([
  ['a task that waits for its pane', { workspaceId: 'w', log: [{ ...route, state: 'sending' }] }],
  ["a pane's answer that waits for the model", { workspaceId: 'u', log: [], waits: true }],
])('%s can be stopped', async (_, waiting) => {
  const { workspaceId } = waiting
  const view = { mode: 'agent', busy: false, queued: 0, ...waiting }
  const yeltWsCancel = vi.fn(async () => ({ ok: true as const }))
  fakeBridge({ yeltWsGet: async () => view as unknown as WorkspaceAgentView, yeltWsCancel })
  useYeltBar.setState({ on: { [workspaceId]: true } })
  await renderPage(withParts(<WorkspaceTask workspace={workspace(workspaceId)} />))
  await press('Остановить')
  expect(yeltWsCancel).toHaveBeenCalledExactlyOnceWith(workspaceId)
})

test('a new session, which costs the log, begins only when the user confirms it', async () => {
  const yeltWsReset = vi.fn()
  const status = { mode: 'agent', busy: false, queued: 0, hasSession: true, log: [] }
  fakeBridge({ yeltWsGet: async () => ({ workspaceId: 'v', ...status }) as unknown as WorkspaceAgentView, yeltWsReset })
  useYeltBar.setState({ on: { v: true } })
  await renderPage(withParts(<WorkspaceTask workspace={workspace('v')} />))
  await press('Новая сессия')
  await press('Отмена')
  await press('Новая сессия')
  expect(yeltWsReset).not.toHaveBeenCalled()
  await press('Начать')
  expect(yeltWsReset).toHaveBeenCalledExactlyOnceWith('v')
})
