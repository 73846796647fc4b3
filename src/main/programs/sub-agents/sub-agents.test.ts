import { expect, test, vi } from 'vitest'
import { createTestTerminals, seemingTerminals } from '#main/programs/terminals/testing'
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

test('a sub-agent whose program is started anew is at work again, and can still report', async () => {
  const { terminals, agents, register } = start()
  const record = register('restarted')
  terminals.emitPty('pty:exit', { paneId: 'restarted', exitCode: 0 })
  expect(record.status).toBe('closed')
  terminals.takeBackend(seemingTerminals(new Set()))
  terminals.requests['pty:spawn']({ paneId: 'restarted', workspaceId: 'w', cwd: '/', agent: 'claude' })
  await vi.waitFor(() => expect(record.status).toBe('running'))
  expect(record.finishedAt).toBeUndefined()
  expect(agents.ofPane('restarted')).toBe(record)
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
