import type { Clock } from '#main/base/timing'
import type { Harness } from '#main/programs/harness'
import type { EventSource } from '#shared/base'
import type { NoticeReason } from '#shared/programs/notices'
import { isExecutorChat } from '#shared/team/executor'
import { goesOnByItself, type TaskRecord, type TaskStatus, type TeamRecord } from '#shared/team/tasks'
import type { Calls } from './calls.ts'

/** A task passes through some of these on its way, as when a failed check goes back to the agent. */
const SETTLES_MS = 1200
/** Who has waited less for a task to be prepared is still at the board. */
const LONG_MS = 10_000

/** The agent's own work. What else keeps a task busy is a step that the user takes and sees, unless it fails. */
const WORK: readonly TaskStatus[] = ['preparing', 'running', 'checking']

/** Where a task stands still. One that the user himself has stopped is cut off, without an error. */
const ENDS: Partial<Record<TaskStatus, NoticeReason>> = {
  ready: 'done',
  done: 'done',
  paused: 'error',
  failed: 'error',
}

/** It goes on by itself, but perhaps not without the user: the VPN may wait for its password. */
const mayNeedUser = ({ status, waits, error }: TaskRecord) => status === 'queued' && waits === true && Boolean(error)

/** Its agent has no turn yet: the next start may be as vain as the one before. */
const waitsOn = ({ status, waits, turnId }: TaskRecord) =>
  (status === 'queued' && waits === true) || (status === 'running' && !turnId)

export interface TaskEvents {
  taskChanged: [task: TaskRecord]
  /** With a team its first task goes, which has the same id. */
  taskGone: [id: string]
  teamsChanged: [teams: TeamRecord[]]
}

export interface TaskCallsDeps {
  clock: Clock
  /** The tasks and teams of this process and those of the executor. */
  sources: readonly EventSource<TaskEvents>[]
  calls: Pick<Calls, 'call' | 'settle'>
  attention: Pick<Harness['attention'], 'attentionPush' | 'attentionList'>
}

/** Calls the user when a task is through or can't go on: the turns of its agent are only steps on the way there. */
export function callForTasks({ clock, sources, calls, attention }: TaskCallsDeps) {
  /**
   * The busy tasks, and whether their agents have worked since the user last heard of them. `hasCalled`: because of what the
   * task waits for.
   */
  const busy = new Map<string, { chatId?: string; hasWorked: boolean; preparesSince?: number; hasCalled?: true }>()
  const settling = new Map<string, { cancel(): void }>()

  /** What its agent has said is on the list already; why the task doesn't go on may not be. */
  function list({ chatId: refId = '', title, error }: TaskRecord, text: string) {
    const isListed = attention
      .attentionList()
      .some((item) => !item.seen && item.refId === refId && [text, error].includes(item.text))
    if (refId && !isListed) attention.attentionPush({ kind: 'chat', refId, title, text, reason: 'error' })
  }

  function ended(task: TaskRecord, reason: NoticeReason) {
    const { id, title, error, chatId = '', ownerTeamId, result, events, cutOff } = task
    const last = events.at(-1)?.message ?? ''
    // The error of a failed check is the end of its output, which says nothing by itself.
    const text = (reason === 'done' && result) || last || (error ?? '')
    if (reason === 'error' && error) list(task, text)
    if (task.waits) busy.set(id, { chatId, hasWorked: false, hasCalled: true })
    else busy.delete(id)
    const isStep = ownerTeamId !== undefined && ownerTeamId !== id
    if (reason === 'error' ? !error : isStep || cutOff) return
    // Its agent is started on the board, to which a place without a chat leads.
    const target = { kind: 'chat', id: reason === 'waiting' ? '' : chatId } as const
    const from = { target, taskId: id, title, label: 'Задача' }
    calls.call({ reason, text, from, lasts: reason !== 'done' && !task.waits })
  }

  function changed(task: TaskRecord) {
    const { id, status, chatId, ownerTeamId } = task
    const known = busy.get(id)
    settling.get(id)?.cancel()
    settling.delete(id)
    if (known?.hasCalled && waitsOn(task)) return
    const callFor = (reason: NoticeReason) => {
      const tell = () => {
        settling.delete(id)
        ended(task, reason)
      }
      settling.set(id, clock.after(SETTLES_MS, tell))
    }
    if (goesOnByItself(task)) {
      if (!known || known.hasCalled) for (const place of [id, chatId ?? '']) calls.settle(place)
      const preparesSince = status === 'preparing' ? (known?.preparesSince ?? clock.now()) : undefined
      busy.set(id, { chatId, hasWorked: known?.hasWorked || WORK.includes(status), preparesSince })
      if (mayNeedUser(task)) callFor('error')
      return
    }
    // The user starts its agent himself; that of a team begins with the team.
    const isPrepared = status === 'queued' && !ownerTeamId && clock.now() - (known?.preparesSince ?? Infinity) > LONG_MS
    // A result stays when its archiving fails, or the next message to the agent.
    const end = ENDS[status] && task.error ? 'error' : ENDS[status]
    const reason = isPrepared ? 'waiting' : end
    if (known && reason && (known.hasWorked || reason === 'error')) callFor(reason)
    else busy.delete(id)
  }

  const runningTeams = new Set<string>()
  /** Between two roles none of a team's tasks is at work, and none could tell why the next one doesn't begin. */
  function teamsChanged(teams: readonly TeamRecord[]) {
    for (const { id, state, title, hasOwnError, error: text = '' } of teams) {
      if (state === 'running') {
        if (!runningTeams.has(id)) calls.settle(id)
        runningTeams.add(id)
      } else if (runningTeams.delete(id) && state === 'paused' && hasOwnError) {
        // The reason stands on the board.
        const from = { target: { kind: 'chat', id: '' }, taskId: id, title, label: 'Команда' } as const
        calls.call({ reason: 'error', text, from, lasts: true })
      }
    }
  }
  for (const source of sources) {
    source.on('taskChanged', changed)
    source.on('taskGone', calls.settle)
    source.on('teamsChanged', teamsChanged)
  }

  return {
    /** The chat's turn is a step of a task, whose end will be told. */
    isStep: (chatId: string): boolean =>
      isExecutorChat(chatId) || [...busy.values()].some((task) => task.chatId === chatId),
  }
}
