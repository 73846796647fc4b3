import { withDeadline } from '#shared/base'
import { isMultiplexer } from '#shared/programs/terminals'
import { isTerminalKind, type Pane } from '#shared/window/state'

/** A look takes milliseconds, on a busy machine seconds. Whoever does not wait for it closes a program without a question. */
const LOOK_MS = 5000

const look = async (paneId: string): Promise<string> => {
  const program = await yelto.ptyProgram(paneId)
  return (isMultiplexer(program) ? '' : program) || yelto.ptyJob(paneId)
}

/**
 * The name of the program that would end with a terminal, or ''. The pane's own agent is none: its status tells more. Nor is
 * tmux, whose session goes on.
 */
export const programInTerminal = ({ id, agent }: Pane): Promise<string> | undefined =>
  isTerminalKind(agent) ? withDeadline(look(id), LOOK_MS, () => '').catch(() => '') : undefined
