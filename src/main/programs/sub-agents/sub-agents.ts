import { type Clock, systemClock } from '#main/base/timing'
import type { Terminals } from '#main/programs/terminals'
import { AgentRegistry } from './agent-registry.ts'

/** The panes in which one agent, or the application's own, has started another. */
export function createSubAgents(
  terminals: Pick<Terminals, 'on'>,
  clock: Pick<Clock, 'now'> = systemClock,
): AgentRegistry {
  const registry = new AgentRegistry(clock)
  terminals.on('spawned', ({ options }) => registry.noteStart(options.paneId))
  terminals.on('released', (paneId) => registry.noteEnd(paneId))
  terminals.on('gone', (paneId) => registry.unregisterPane(paneId))
  return registry
}
