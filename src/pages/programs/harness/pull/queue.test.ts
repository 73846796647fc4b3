// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { launchAgentBatch, useAgentPullQueue } from './queue.ts'

// A counted action is saved a moment later, which must not fall into the end of the run.
vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })

const initial = useStore.getState()
const fitWorkspacePanes = vi.fn()

const workspace = (more: Partial<Workspace> = {}): Workspace => ({
  id: 'w',
  name: 'Проект',
  root: '/work',
  panes: [],
  layout: null,
  createdAt: 1,
  updatedAt: 1,
  ...more,
})
const kinds = () => useStore.getState().workspaces[0]?.panes.map(({ agent }) => agent)
const group = { workspaceId: 'w', agent: 'claude' as const, count: 2, anchor: 'x', top: 40, left: 10 }

beforeEach(() => {
  vi.clearAllMocks()
  useStore.setState({ ...initial, fitWorkspacePanes, workspaces: [workspace()] }, true)
  useAgentPullQueue.getState().clear('w')
})

test('a launch takes the queue of its workspace along and tiles the panes', () => {
  const { pin } = useAgentPullQueue.getState()
  pin(group)
  pin({ ...group, count: 0.5 })
  pin({ ...group, workspaceId: 'other' })
  launchAgentBatch('w', 'codex', 1)
  expect(kinds()).toEqual(['claude', 'claude', 'codex'])
  expect(fitWorkspacePanes).toHaveBeenCalledWith('w')
  expect(useAgentPullQueue.getState().groups).toMatchObject([{ workspaceId: 'other' }])
})

test.each([
  ['archived', { archived: true }, 1],
  ['without a folder', { root: '' }, 1],
  ['asked for too many', {}, 13],
])('a workspace %s starts nothing and keeps its queue', (_, more, count) => {
  useStore.setState({ workspaces: [workspace(more)] })
  useAgentPullQueue.getState().pin(group)
  launchAgentBatch('w', 'claude', count)
  expect(kinds()).toEqual([])
  expect(useAgentPullQueue.getState().groups.filter(({ workspaceId }) => workspaceId === 'w')).toHaveLength(1)
})

test('panes that the user arranged stay where they are, and so does a single new one', () => {
  launchAgentBatch('w', 'claude', 1)
  useStore.setState({ workspaces: [workspace({ layoutAuto: false })] })
  launchAgentBatch('w', 'claude', 2)
  expect(fitWorkspacePanes).not.toHaveBeenCalled()
})
