import { expect, test, vi } from 'vitest'
import { createTestTerminals } from '#main/programs/terminals/testing'
import { AgentRegistry } from './agent-registry.ts'
import { type ControlSubsystemDeps, createControl } from './subsystem.ts'

test('a sub-agent is closed when its program ends, but not when its pane sleeps', () => {
  const close = vi.spyOn(AgentRegistry.prototype, 'unregisterPane')
  const terminals = createTestTerminals([])
  createControl({ terminals, harness: {} } as unknown as ControlSubsystemDeps)
  terminals.suspend('asleep', false)
  for (const paneId of ['asleep', 'ended']) terminals.emitPty('pty:exit', { paneId, exitCode: 0 })
  expect(close.mock.calls).toEqual([['ended']])
})
