import type { CommandResult, TaskRecord } from './task.ts'

/** What a list shows of an agent's answer or of an instruction. */
const MOST_TEXT = 200

const RESULTS = ['setupChecks', 'candidateSetup', 'checks', 'archiveChecks'] as const
const withoutOutput = (result: CommandResult): CommandResult => ({ ...result, output: '' })

/**
 * A task for lists: its last event, no outputs of commands, and only the beginning of long texts. There are thousands
 * after a year, and lists are sent at every change. No field is undefined: what JSON alone keeps is on its way to a page
 * in half the time.
 */
export function briefTask(task: TaskRecord): TaskRecord {
  const { order, agreed, ...shown } = task
  const { preview, result } = shown
  const brief: TaskRecord = {
    ...shown,
    instruction: task.instruction.slice(0, MOST_TEXT),
    events: task.events.slice(-1),
  }
  if (result) brief.result = result.slice(0, MOST_TEXT)
  if (order) {
    const { said, ...given } = order
    brief.order = { ...given, instruction: order.instruction.slice(0, MOST_TEXT) }
  }
  for (const name of RESULTS) if (task[name]) brief[name] = task[name].map(withoutOutput)
  if (preview?.result) brief.preview = { ...preview, result: withoutOutput(preview.result) }
  return brief
}
