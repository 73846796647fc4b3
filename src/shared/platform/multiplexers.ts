import type { Environment } from './types.ts'

/**
 * By these start files know that they run in tmux, screen or zellij already, and byobu's that it is not wanted. No server of
 * tmux can be below a device: what such files tell theirs reaches no session of the user.
 */
const MARKS = { TMUX: '/dev/null/no-tmux-for-agents,0,0', STY: '0.none', ZELLIJ: '0', BYOBU_DISABLE: '1' }

/**
 * The start files of some users open a multiplexer wherever they find none, which then gets what was meant for the shell.
 * With these variables they don't. Those that the environment has are the user's own.
 */
export const withoutMultiplexer = (env: Environment): Record<string, string> =>
  Object.fromEntries(Object.entries(MARKS).filter(([name]) => !env[name]))
