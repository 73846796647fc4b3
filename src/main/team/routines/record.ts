import { safeChatId } from '#main/programs/chats'
import { fields, objectOrEmpty, oneOf, textOrEmpty, unlessFalse } from '#shared/base'
import { normalizeSchedule, type Routine, type RoutineRun, type RunStatus } from '#shared/team/teammates'

const MAX_ROUTINES = 200
const MAX_RUNS = 20
const ERROR_LENGTH = 400

const STATUSES: readonly RunStatus[] = ['running', 'done', 'stopped', 'error', 'missed', 'skipped']

const upTo = (length: number) => (value: unknown) => textOrEmpty(value).trim().slice(0, length)
const shortOnly = (length: number) => (value: unknown) => upTo(length)(value) || undefined
const instant = (value: unknown) => (typeof value === 'number' && value > 0 && value < Infinity ? value : undefined)
const time = (value: unknown) => instant(value) ?? Date.now()
const id = (value: unknown) => {
  const given = upTo(80)(value)
  return safeChatId(given) === given ? given : ''
}

const storedRun = fields<RoutineRun>({
  id: upTo(80),
  startedAt: (value) => instant(value) ?? 0,
  endedAt: instant,
  status: oneOf(STATUSES, 'running'),
  chatId: shortOnly(80),
  error: shortOnly(ERROR_LENGTH),
})

const isRun = (value: unknown) => STATUSES.some((status) => status === objectOrEmpty(value).status)

/** Skipped once more for the same reason. A run of hours would else push all reports of before off the list. */
const isRepeated = ({ status, error }: RoutineRun, next: RoutineRun | undefined): boolean =>
  status === 'skipped' && next?.status === 'skipped' && next.error === error

/** The newest are kept, and those that still work: without its record a second run would start beside such a one. */
export const keptRuns = (runs: readonly RoutineRun[]): RoutineRun[] =>
  runs.filter((run, i) => !isRepeated(run, runs[i - 1])).filter(({ status }, i) => i < MAX_RUNS || status === 'running')

export const shortError = (error: string | undefined): string | undefined => error?.slice(0, ERROR_LENGTH)

/** Nothing for a record that no routine can be made of. */
export function normalizeRoutine(raw: unknown): Routine | undefined {
  const routine = fields<Omit<Routine, 'schedule'> & { schedule?: Routine['schedule'] }>({
    id,
    agentId: id,
    name: upTo(120),
    instruction: upTo(20_000),
    schedule: (value) => normalizeSchedule(value),
    enabled: unlessFalse,
    nextRunAt: instant,
    lastRunAt: instant,
    runs(value) {
      const runs = (Array.isArray(value) ? value : []).filter(isRun).map(storedRun)
      return keptRuns(runs.filter(({ id, startedAt }) => id && startedAt))
    },
    createdAt: time,
    updatedAt: time,
  })(raw)
  const { schedule, ...rest } = routine
  return schedule && rest.id && rest.agentId && rest.name && rest.instruction ? { ...routine, schedule } : undefined
}

export const RESTARTED = 'приложение перезапустилось во время прогона'

/** No program outlives the process that started it. */
const afterRestart = (run: RoutineRun): RoutineRun =>
  run.status === 'running' ? { ...run, status: 'error', error: run.error ?? RESTARTED } : run

export interface StoredFile {
  routines: unknown[]
}

/** The routines of the file, and how many of its entries are none. */
export function readRoutines({ routines: stored }: StoredFile): { routines: Routine[]; dropped: number } {
  const valid = stored.flatMap((entry) => normalizeRoutine(entry) ?? []).slice(0, MAX_ROUTINES)
  const routines = valid.map((routine) => ({ ...routine, runs: routine.runs.map(afterRestart).slice(0, MAX_RUNS) }))
  return { routines, dropped: stored.length - routines.length }
}

export function requireRoom(count: number): void {
  if (count >= MAX_ROUTINES) throw new Error(`рутин уже ${MAX_ROUTINES}`)
}
