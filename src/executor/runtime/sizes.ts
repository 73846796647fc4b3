import { MOST_JSON } from '#executor/operations'
import type { ChatEvent, ChatMeta, LoadedChat } from '#shared/programs/chats'
import { MAX_FRAME } from '#shared/team/executor'
import { briefTask, type CommandResult, type TaskRecord, type TeamRecord } from '#shared/team/tasks'

// One answer is one frame of at most `MAX_FRAME` bytes, and histories have no limit: what would be too much is shortened.

const TASKS_BYTES = 2_000_000
const TEAMS_BYTES = 1_000_000
const CHATS_BYTES = 700_000
const CHAT_BYTES = MAX_FRAME - 500_000
const MOST_INSTRUCTION = 1000
/** Of each command, when all of them are too much: there may be eighty. */
const MOST_OUTPUT = 8000

const sizeOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value))

/** The first half of the room is for items as they are, the rest for short ones. What then still is too much stays out. */
function fitted<T>(items: readonly T[], room: number, short: (item: T) => T): T[] {
  let used = 0
  const fits = (item: T, limit: number) => {
    const size = sizeOf(item)
    if (used + size > limit) return false
    used += size
    return true
  }
  return items.flatMap((item) => {
    if (fits(item, room / 2)) return [item]
    const shortened = short(item)
    return fits(shortened, room) ? [shortened] : []
  })
}

function shortTask(task: TaskRecord): TaskRecord {
  const last = task.events.length - 1
  return {
    ...task,
    instruction: task.instruction.slice(0, 100),
    result: undefined,
    // All events stay: their number tells whether a command is based on what the task is now.
    events: task.events.map((event, i) => ({ ...event, message: i === last ? event.message.slice(0, 300) : '' })),
    error: task.error?.slice(0, 300),
    setupChecks: undefined,
    candidateSetup: undefined,
    checks: undefined,
    archiveChecks: undefined,
  }
}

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

const isOver = ({ status }: TaskRecord) => status === 'done' || status === 'archived'

/** Tasks that may still go on come first, then the newest. */
export function tasksForSnapshot(tasks: readonly TaskRecord[]): TaskRecord[] {
  const ordered = [...tasks].sort((a, b) => Number(isOver(a)) - Number(isOver(b)) || b.createdAt - a.createdAt)
  return fitted(ordered.map(briefTask), TASKS_BYTES, shortTask)
}

const withInstructions = (team: TeamRecord, length: number): TeamRecord => ({
  ...team,
  steps: team.steps.map((step) => ({ ...step, instruction: step.instruction.slice(0, length) })),
})

export const teamsForSnapshot = (teams: readonly TeamRecord[]): TeamRecord[] =>
  fitted(
    teams.map((team) => withInstructions(team, MOST_INSTRUCTION)),
    TEAMS_BYTES,
    (team) => withInstructions(team, 0),
  )

export const chatsForSnapshot = (chats: readonly ChatMeta[]): ChatMeta[] =>
  fitted(chats, CHATS_BYTES, (chat) => ({ ...chat, lastText: undefined }))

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
