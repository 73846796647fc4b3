import { expect, test, vi } from 'vitest'
import { createEvents } from '#shared/base'
import type { AgentStatus } from '#shared/programs/harness'
import { createRenewal, type RenewalDeps } from './subsystem.ts'

test('agents that a closed network cuts off end at once and go on by the new way; terminals are only told', async () => {
  const network = createEvents<{ choicesChanged: [] }>('network')
  const statuses: Record<string, AgentStatus> = { busy: 'working', free: 'idle', refused: 'working' }
  const agents = Object.keys(statuses).map((paneId) => ({ paneId, agent: 'claude' }))
  const steps: string[] = []
  const deps = {
    network: {
      on: network.on,
      panesBehind: () => [],
      panesCutOff: () => [...agents, { paneId: 'sh', agent: 'shell' }],
    },
    terminals: {
      kill: (paneId: string) => {
        steps.push(`kill ${paneId}`)
        // What the agent did is known only as long as it runs.
        statuses[paneId] = 'idle'
      },
      notePane: vi.fn(),
    },
    harness: { statusOf: (paneId: string) => statuses[paneId] },
    paneHands: {
      ensure: async (paneId: string) => ({ ok: paneId !== 'refused' }),
      submit: async (paneId: string, text: string) => {
        steps.push(`${paneId}: ${text}`)
        return { ok: true }
      },
    },
  } as unknown as RenewalDeps
  createRenewal(deps)
  network.emit('choicesChanged')
  expect(steps).toEqual(['kill busy', 'kill free', 'kill refused'])
  await vi.waitFor(() => expect(steps).toHaveLength(4))
  expect(steps[3]).toMatch(/^busy: Продолж/)
  expect(deps.terminals.notePane).toHaveBeenCalledWith('sh', expect.stringContaining('ходит в сеть напрямую'))
})
