import type { TaskQuality } from '#shared/team/tasks'

const COMMAND_MS = 10 * 60_000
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
