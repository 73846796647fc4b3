import { expect, test, vi } from 'vitest'
import { fakePage, listed } from '#bridge/testing'
import { createAgentPane } from './agent-pane.ts'
import { createHumanCalls } from './human-calls.ts'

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

test('an agent that needs the human calls him to the phone, though he has closed its pane', async () => {
  const [push, drop] = [vi.fn(), vi.fn()]
  const inPage = fakePage({ list: () => LISTED, createPane: () => ({ paneId: 'new' }) })
  const ensurePane = createAgentPane(inPage)
  await ensurePane('a', 'w1')
  const callHuman = createHumanCalls({ attentionPush: push, attentionDropWaiting: drop }, ensurePane)
  const agent = { paneId: 'b', workspaceId: 'w2' }
  const ends = [callHuman(agent, 'Рабочий', 'введи код'), callHuman(agent, 'Личный', 'приложи палец')]
  await vi.waitFor(() => expect(push).toHaveBeenCalledTimes(2))
  const told = { kind: 'pane', refId: 'p', reason: 'waiting' }
  expect(push).toHaveBeenLastCalledWith({ ...told, title: 'Телефон «Личный»', text: 'агент просит: приложи палец' })

  ends[1]!()
  await vi.waitFor(() => expect(push).toHaveBeenCalledTimes(3))
  expect(push).toHaveBeenLastCalledWith({ ...told, title: 'Телефон «Рабочий»', text: 'агент просит: введи код' })
  ends[0]!()
  await vi.waitFor(() => expect(drop).toHaveBeenCalledWith('pane', 'p'))

  callHuman({ paneId: 'a', workspaceId: 'w1' }, 'Рабочий', 'введи код')
  await vi.waitFor(() => expect(push).toHaveBeenLastCalledWith(expect.objectContaining({ refId: 'new' })))
})
