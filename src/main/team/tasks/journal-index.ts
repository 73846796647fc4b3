import { existsSync } from 'node:fs'
import { open, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, parsedOrNothing } from '#shared/base'
import { writeTextAtomic } from '#shared/platform'
import { briefTask, isBusy, type TaskRecord } from '#shared/team/tasks'

/** A task in brief, as its journal had it in the state that the stamp names. */
interface Entry {
  stamp: string
  task: TaskRecord
}

const LINES_AT_ONCE = 50

const pathIn = (directory: string) => join(directory, 'index.jsonl')

/** Another one after each change of the journal. Empty when there is none. */
export const stampOf = (journal: string): Promise<string> =>
  stat(journal).then(
    ({ mtimeMs, size }) => `${mtimeMs} ${size}`,
    () => '',
  )

/** Those of the last start, by task. Whatever is missing or damaged is read from the journals. */
export async function readIndex(directory: string): Promise<Map<string, Entry>> {
  const entries = new Map<string, Entry>()
  try {
    const file = await open(pathIn(directory))
    for await (const line of file.readLines()) {
      const entry = parsedOrNothing(line)
      if (isRecord(entry) && entry.stamp && isRecord(entry.task)) entries.set(String(entry.task.id), entry as never)
    }
  } catch {}
  return entries
}

/** A few at a time, since there are thousands. */
async function* linesOf(entries: readonly Entry[]) {
  for (let next = 0; next < entries.length; next += LINES_AT_ONCE) {
    const some = entries.slice(next, next + LINES_AT_ONCE)
    yield some.map(({ stamp, task }) => `${JSON.stringify({ stamp, task: briefTask(task) })}\n`).join('')
  }
}

/**
 * A start has nothing to do for the task but to show it. A team goes on by what its roles have answered, and the candidate of
 * a merged task may still have to be removed: while its disk doesn't answer, that is left to a later start.
 */
export const mayRest = ({ status, ownerTeamId, candidate }: TaskRecord, answers: boolean): boolean =>
  !isBusy(status) &&
  ownerTeamId === undefined &&
  !(status === 'done' && candidate && answers && existsSync(candidate.worktree))

/** For the next start, which then needn't read thousands of journals with all outputs to show the board. */
export const writeIndex = (directory: string, entries: readonly Entry[]): Promise<void> =>
  writeTextAtomic(pathIn(directory), linesOf(entries))
