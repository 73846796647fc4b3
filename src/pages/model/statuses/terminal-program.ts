import { withDeadline } from '#shared/base'
import { isTerminalKind, type Pane } from '#shared/window/state'

/** A look takes milliseconds, on a busy machine seconds. Whoever does not wait for it closes a program without a question. */
const LOOK_MS = 5000

/** The name of the program that the user runs in a terminal, or ''. The pane's own agent is none: its status tells more. */
export const programInTerminal = ({ id, agent }: Pane): Promise<string> | undefined =>
  isTerminalKind(agent) ? withDeadline(yelto.ptyProgram(id), LOOK_MS, () => '').catch(() => '') : undefined
