import { expect, test } from 'vitest'
import { fakePage, listed } from '#bridge/testing'
import { createAgentPane } from './agent-pane.ts'

const LISTED = listed([
  { id: 'w1', panes: [{ id: 'a', agent: 'claude' }] },
  {
    id: 'w2',
    panes: [
      { id: 'b', agent: 'claude' },
      { id: 'p', agent: 'phone' },
    ],
  },
])

test.each([
  ['beside the agent', 'a', 'w2', ['w1']],
  ['in the named workspace, for an agent that no window knows', 'x', 'w1', ['w1']],
  ['not where there is one', 'b', 'w2', []],
  ['nowhere without a workspace', 'x', '', []],
])('a phone pane comes once, %s', async (_name, agent, workspace, added) => {
  const inPage = fakePage({ list: () => LISTED })
  const ensurePane = createAgentPane(inPage)
  await ensurePane(agent, workspace)
  await ensurePane(agent, workspace)
  const created = inPage.mock.calls.filter(([command]) => command === 'createPane')
  expect(created.map(([, payload]) => payload)).toMatchObject(added.map((workspaceId) => ({ workspaceId })))
})
