export const SCHEDULE_KINDS = ['daily', 'weekly', 'interval', 'cron'] as const
export type ScheduleKind = (typeof SCHEDULE_KINDS)[number]

/** Only the fields of its kind count, but fields of other kinds are kept. All times are the machine's local time. */
export interface RoutineSchedule {
  kind: ScheduleKind
  /** `HH:MM`, for daily and weekly. */
  time?: string
  /** 0 is Sunday. */
  days?: number[]
  everyMin?: number
  /** Five fields. */
  cron?: string
}

/** "stopped": by the user, before it was done. */
export type RunStatus = 'running' | 'done' | 'stopped' | 'error' | 'missed' | 'skipped'

export interface RoutineRun {
  id: string
  startedAt: number
  endedAt?: number
  status: RunStatus
  /** The chat that the run has opened. */
  chatId?: string
  error?: string
}

/** An instruction that a teammate agent gets on a schedule, each time in a new chat. */
export interface Routine {
  id: string
  agentId: string
  name: string
  instruction: string
  schedule: RoutineSchedule
  enabled: boolean
  nextRunAt?: number
  lastRunAt?: number
  /** The newest first. */
  runs: RoutineRun[]
  createdAt: number
  updatedAt: number
}

/** What a page sends to save: without the id of a stored routine it makes a new one. */
export type RoutineInput = Pick<Routine, 'agentId' | 'name' | 'instruction'> & {
  id?: string
  schedule?: RoutineSchedule
  enabled?: boolean
}
