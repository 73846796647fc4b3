import type { TaskQuality } from '#shared/team/tasks'

/** The most that a task takes: a whole test run may need it, and the forms don't ask for it. */
const COMMAND_MS = 30 * 60_000
const MOST_REPAIRS = 3

/** The checks as the forms take them: one command on each line. */
export const qualityOf = (commands: string): TaskQuality => ({
  commands: commands
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean),
  timeoutMs: COMMAND_MS,
  maxFixAttempts: MOST_REPAIRS,
})
