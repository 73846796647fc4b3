import { MOST_JSON } from '#executor/operations'
import type { ChatEvent, ChatMeta, LoadedChat } from '#shared/programs/chats'
import { type ExecutorSnapshot, MAX_FRAME, type RecordKind } from '#shared/team/executor'
import { briefTask, type CommandResult, type TaskRecord, type TeamRecord } from '#shared/team/tasks'
import type { Change } from './changes.ts'

// One answer is one frame of at most `MAX_FRAME` bytes, and histories have no limit: what would be too much is shortened.

/** Of the records in one answer: there may be thousands. */
const PAGE_BYTES = 2_000_000
const CHAT_BYTES = MAX_FRAME - 500_000
const MOST_INSTRUCTION = 1000
/** Of each command, when all of them are too much: there may be eighty. */
const MOST_OUTPUT = 8000

const sizeOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value))

const lastOf = (results: CommandResult[] | undefined) =>
  results?.map((result) => ({ ...result, output: result.output.slice(-MOST_OUTPUT) }))

/** The whole record. A project may have so many commands that their outputs come to more than an answer holds. */
export function taskForReply(task: TaskRecord): TaskRecord {
  if (sizeOf(task) <= CHAT_BYTES) return task
  const { setupChecks, candidateSetup, checks, archiveChecks } = task
  return {
    ...task,
    setupChecks: lastOf(setupChecks),
    candidateSetup: lastOf(candidateSetup),
    checks: lastOf(checks),
    archiveChecks: lastOf(archiveChecks),
  }
}

const briefTeam = (team: TeamRecord): TeamRecord => ({
  ...team,
  steps: team.steps.map((step) => ({ ...step, instruction: step.instruction.slice(0, MOST_INSTRUCTION) })),
})

/** As many of the changes as one answer holds. `revision`: what to go on from. */
export function pageOf(
  changes: readonly Change<RecordKind>[],
  revision: number,
): Pick<ExecutorSnapshot, RecordKind | 'gone' | 'revision' | 'more'> {
  const page: ReturnType<typeof pageOf> = { tasks: [], teams: [], chats: [], gone: [], revision, more: false }
  const add = {
    tasks: (task: TaskRecord) => page.tasks.push({ ...briefTask(task), executor: 'background' }),
    teams: (team: TeamRecord) => page.teams.push(briefTeam(team)),
    chats: (chat: ChatMeta) => page.chats.push(chat),
  }
  let room = PAGE_BYTES
  for (const { kind, id, record, revision } of changes) {
    if (room <= 0) return { ...page, more: true }
    if (record) {
      add[kind](record as never)
      room -= sizeOf(page[kind].at(-1))
    } else page.gone.push({ kind, id })
    page.revision = revision
  }
  return page
}

function withShortTexts(value: unknown, most: number): unknown {
  if (typeof value === 'string') return value.length > most ? `${value.slice(0, most)}…` : value
  if (Array.isArray(value)) return value.map((item) => withShortTexts(item, most))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, withShortTexts(item, most)]))
}

/** For the log; the chat's own journal keeps the whole event. Nothing when no shortening helps. */
export function eventForLog(event: ChatEvent): ChatEvent | undefined {
  if (sizeOf(event) <= MOST_JSON) return event
  const shorter = [50_000, 1000].map((most) => withShortTexts(event, most) as ChatEvent)
  return shorter.find((short) => sizeOf(short) <= MOST_JSON)
}

/** The newest events of a long chat. */
export function chatForReply(chat: LoadedChat): LoadedChat {
  let room = CHAT_BYTES - sizeOf(chat.meta)
  let first = chat.events.length
  while (first > 0) {
    room -= sizeOf(chat.events[first - 1]) + 1
    if (room < 0) break
    first--
  }
  return first === 0 ? chat : { ...chat, events: chat.events.slice(first), truncated: true }
}
