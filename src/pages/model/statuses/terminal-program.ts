import { withDeadline } from '#shared/base'
import { harnessCaps, harnessOf } from '#shared/programs/harness'
import { isTerminalKind, type Pane } from '#shared/window/state'
import { useAgentStatusStore } from './store.ts'

/** A look takes milliseconds, on a busy machine seconds. Whoever does not wait for it closes a program without a question. */
const LOOK_MS = 5000

/** The name of the program that runs in a plain terminal, or ''. Nothing for agents, whose status tells more. */
export function programInTerminal({ id, agent, ...pane }: Pane): Promise<string> | undefined {
  const isPlain = isTerminalKind(agent) && harnessCaps(harnessOf({ agent, ...pane }) ?? '').status === 'heuristic'
  if (!isPlain || useAgentStatusStore.getState().statuses[id]) return undefined
  return withDeadline(yelto.ptyProgram(id), LOOK_MS, () => '').catch(() => '')
}
