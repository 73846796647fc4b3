import { expect, test } from 'vitest'
import { createTestTerminals } from '#main/programs/terminals/testing'
import { createSubAgents } from './sub-agents.ts'

function start() {
  const terminals = createTestTerminals([])
  const agents = createSubAgents(terminals)
  const register = (paneId: string) => agents.register({ paneId, workspaceId: 'w', title: paneId, origin: 'yelt' })
  return { terminals, agents, register }
}

test('a sub-agent is closed when its program ends, but not when its pane sleeps', () => {
  const { terminals, agents, register } = start()
  for (const paneId of ['asleep', 'ended']) register(paneId)
  terminals.suspend('asleep', false)
  for (const paneId of ['asleep', 'ended']) terminals.emitPty('pty:exit', { paneId, exitCode: 0 })
  expect(agents.list().map(({ status }) => status)).toEqual(['running', 'closed'])
})

test('the registry forgets the oldest agents that have finished, never one at work', () => {
  const { agents, register } = start()
  register('first')
  for (let pane = 0; pane < 250; pane++) {
    register(`done${pane}`)
    agents.unregisterPane(`done${pane}`)
  }
  register('last')
  const atWork = agents.list().filter(({ status }) => status === 'running')
  expect(atWork.map(({ title }) => title)).toEqual(['first', 'last'])
})
