import type { CommandResult, TaskRecord } from './task.ts'

/** What a list shows of an agent's answer or of an instruction. */
const MOST_TEXT = 200

const withoutOutput = (results?: CommandResult[]) => results?.map((result) => ({ ...result, output: '' }))

/**
 * A task for lists: all its events, but no outputs of commands, and only the beginning of long texts. Whole records
 * come to megabytes, and lists are sent at every change.
 */
export function briefTask(task: TaskRecord): TaskRecord {
  const { preview } = task
  return {
    ...task,
    instruction: task.instruction.slice(0, MOST_TEXT),
    result: task.result?.slice(0, MOST_TEXT),
    setupChecks: withoutOutput(task.setupChecks),
    candidateSetup: withoutOutput(task.candidateSetup),
    checks: withoutOutput(task.checks),
    archiveChecks: withoutOutput(task.archiveChecks),
    ...(preview && { preview: { ...preview, ...(preview.result && { result: { ...preview.result, output: '' } }) } }),
  }
}
