import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakePage, listed } from '#bridge/testing'
import { createBrowserPanes } from './browser-pane.ts'
import type { AgentTabs } from './types.ts'

const shared = (id: string) => ({ id, agent: 'browser' as const })
const bound = (id: string, boundPaneId: string) => ({
  ...shared(id),
  browser: { scope: 'pane' as const, boundPaneId },
})

let workspaces: Parameters<typeof listed>[0]
const live = new Set<string>()
const created: object[] = []
const raised = vi.fn()

const tabs = {
  hasPane: (id: string) => live.has(id),
  describePane: (id: string) => (live.has(id) ? { paneId: id, tabId: `${id}-1`, headless: false } : undefined),
  async ensureHeadless(id: string, saved: object) {
    raised(id, saved)
    live.add(id)
  },
} as unknown as AgentTabs

const ensure = createBrowserPanes({
  tabs: async () => tabs,
  inPage: fakePage({
    list: () => listed(workspaces, 'w1'),
    createPane(payload) {
      const paneId = `new-${created.push(payload)}`
      workspaces[0]?.panes?.push(shared(paneId))
      return { paneId }
    },
  }),
})

beforeEach(() => {
  vi.useFakeTimers()
  live.clear()
  created.length = 0
  raised.mockClear()
})
afterEach(() => vi.useRealTimers())

const after = async <T>(asked: Promise<T>) => {
  asked.catch(() => {})
  await vi.advanceTimersByTimeAsync(5000)
  return asked
}

test.each([
  ['the one that belongs to the agent', { forPaneId: 'a' }, 'own'],
  ['the first shared one for others', { forPaneId: 'b' }, 'one'],
  ['the one of the named workspace', { workspaceId: 'w2' }, 'two'],
  ['the one of the active workspace', {}, 'one'],
  ['a pane that no workspace lists', { paneId: 'unlisted' }, 'unlisted'],
])('serves %s', async (_name, wish, paneId) => {
  workspaces = [
    {
      id: 'w1',
      panes: [{ id: 'a', agent: 'claude' }, { id: 'b', agent: 'codex' }, shared('one'), shared('x'), bound('own', 'a')],
    },
    { id: 'w2', panes: [shared('two')] },
  ]
  for (const id of ['own', 'one', 'two', 'x']) live.add(id)
  expect(await after(ensure(wish))).toMatchObject({ paneId, tabId: `${paneId}-1`, created: false })
})

test('two agents that come at once get one new pane, raised without a window when none shows it', async () => {
  workspaces = [{ id: 'w1', browserProfileId: 'work', panes: [{ id: 'a' }, { id: 'b' }] }]
  const both = Promise.all([ensure({ forPaneId: 'a' }), ensure({ forPaneId: 'b' })])
  expect(await after(both)).toMatchObject([{ paneId: 'new-1', created: true }, { paneId: 'new-1' }])
  expect(created).toMatchObject([{ activate: false, browser: { scope: 'workspace', profileId: 'work' } }])
  expect(raised).toHaveBeenCalledWith('new-1', { profileId: 'work' })
})

test('a pane without a profile of its own gets the default one, also where new ones get another', async () => {
  workspaces = [{ id: 'w1', browserProfileId: 'work', panes: [shared('one')] }]
  await after(ensure({}))
  expect(raised).toHaveBeenCalledWith('one', { profileId: undefined })
})

test('a window that shows the new pane keeps its page; without a workspace there is none', async () => {
  workspaces = [{ id: 'w1', panes: [] }]
  const asked = ensure({})
  await vi.advanceTimersByTimeAsync(500)
  live.add('new-1')
  expect(await after(asked)).toMatchObject({ paneId: 'new-1', headless: false })
  expect(raised).not.toHaveBeenCalled()
  workspaces = []
  await expect(after(ensure({ workspaceId: 'gone' }))).rejects.toThrow('воркспейс не найден: gone')
})

test.each([
  ['that was there', [shared('one')]],
  ['that was made for the agent', []],
])('a pane %s and that the user closes meanwhile is not raised again', async (_name, panes) => {
  workspaces = [{ id: 'w1', panes }]
  const asked = ensure({})
  asked.catch(() => {})
  await vi.advanceTimersByTimeAsync(500)
  workspaces = [{ id: 'w1', panes: [] }]
  await expect(after(asked)).rejects.toThrow('не удалось поднять браузер-панель')
  expect(raised).not.toHaveBeenCalled()
})
