import type { Environment } from './types.ts'

/**
 * The variables by which start files see that they run in tmux, screen or zellij already, and the one that keeps byobu from
 * starting. No tmux can listen at a path below a device, so commands of such files to tmux reach no session of the user.
 */
const MARKS = { TMUX: '/dev/null/no-tmux-for-agents,0,0', STY: '0.none', ZELLIJ: '0', BYOBU_DISABLE: '1' }

/**
 * The start files of some users open a multiplexer wherever they find none, which then gets what was meant for the shell.
 * With these variables they don't. Those that the environment has are the user's own.
 */
export const withoutMultiplexer = (env: Environment): Record<string, string> =>
  Object.fromEntries(Object.entries(MARKS).filter(([name]) => !env[name]))
