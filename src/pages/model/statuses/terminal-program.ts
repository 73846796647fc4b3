import { withDeadline } from '#shared/base'
import { harnessCaps, harnessOf } from '#shared/programs/harness'
import { isTerminalKind, type Pane } from '#shared/window/state'
import { useAgentStatusStore } from './store.ts'

/** A busy machine holds up nobody who closes something for longer. */
const LOOK_MS = 1000

/** The name of the program that runs in a plain terminal, or ''. Nothing for agents, whose status tells more. */
export function programInTerminal({ id, agent, ...pane }: Pane): Promise<string> | undefined {
  const isPlain = isTerminalKind(agent) && harnessCaps(harnessOf({ agent, ...pane }) ?? '').status === 'heuristic'
  if (!isPlain || useAgentStatusStore.getState().statuses[id]) return undefined
  return withDeadline(yelto.ptyProgram(id), LOOK_MS, () => '').catch(() => '')
}
