import { randomUUID } from 'node:crypto'
import { objectOrEmpty, text } from '#shared/base'
import { atomicJsonFile, damagedFile, type JsonStore } from '#shared/platform'
import { nextRun, normalizeSchedule, type Routine, validateSchedule } from '#shared/team/teammates'
import { keptRuns, normalizeRoutine, readRoutines, requireRoom, type StoredFile } from './record.ts'

const byName = (a: Routine, b: Routine) => a.name.localeCompare(b.name, 'ru') || a.createdAt - b.createdAt

/** What the scheduler changes. */
export type RoutineProgress = Partial<Pick<Routine, 'nextRunAt' | 'lastRunAt' | 'runs'>>

export type RoutinesFile = Pick<JsonStore<StoredFile>, 'path' | 'load' | 'write' | 'flush'>

export const routinesFile = (path: string): RoutinesFile =>
  atomicJsonFile<StoredFile>(path, {
    fallback: () => ({ routines: [] }),
    // Before each write the file on disk is judged by this: it must be quick.
    normalize: (value) => (Array.isArray(objectOrEmpty(value).routines) ? (value as StoredFile) : null),
  })

/** The routines of the profile, all in one file. */
export class RoutinesStore {
  private readonly routines = new Map<string, Routine>()
  private loading?: Promise<void>

  constructor(
    private readonly file: RoutinesFile,
    private readonly changed: (routines: Routine[]) => void,
  ) {}

  init(): Promise<void> {
    this.loading ??= this.load()
    return this.loading
  }

  /** By name. */
  list(): Routine[] {
    return [...this.routines.values()].sort(byName)
  }

  get(id: string): Routine | undefined {
    return this.routines.get(id)
  }

  async save(input: Record<string, unknown>): Promise<Routine> {
    await this.init()
    const current = this.get(text(input.id))
    if (!current) requireRoom(this.routines.size)
    const now = Date.now()
    const schedule = normalizeSchedule(input.schedule)
    if (!schedule) {
      const given = objectOrEmpty(input.schedule ?? { kind: 'daily' })
      throw new Error(validateSchedule(given) ?? 'расписание не разобрано')
    }
    const isSameSchedule = JSON.stringify(schedule) === JSON.stringify(current?.schedule)
    const routine = normalizeRoutine({
      ...current,
      ...input,
      id: current?.id ?? `rt-${randomUUID().slice(0, 8)}`,
      schedule,
      runs: current?.runs,
      lastRunAt: current?.lastRunAt,
      nextRunAt: isSameSchedule ? current?.nextRunAt : nextRun(schedule, now),
      createdAt: current?.createdAt ?? now,
      updatedAt: now,
    })
    if (!routine) throw new Error('у рутины должны быть агент, имя и инструкция')
    await this.replace(routine.id, routine)
    return routine
  }

  async remove(id: string): Promise<boolean> {
    await this.init()
    if (!this.get(id)) return false
    await this.replace(id, undefined)
    return true
  }

  /** A resumed routine has missed nothing while it was paused. */
  async setEnabled(id: string, enabled: boolean): Promise<Routine | null> {
    await this.init()
    const current = this.get(id)
    if (!current) return null
    const now = Date.now()
    const routine = { ...current, enabled, updatedAt: now }
    if (enabled) routine.nextRunAt = nextRun(current.schedule, now)
    await this.replace(id, routine)
    return routine
  }

  /** Written in the background: the schedule goes on with what is in memory. */
  patch(id: string, progress: RoutineProgress): void {
    const current = this.get(id)
    if (!current) return
    const routine = { ...current, ...progress }
    this.routines.set(id, { ...routine, runs: keptRuns(routine.runs) })
    this.persist().catch((error) => {
      console.error('[routines] не удалось сохранить состояние расписания:', error)
      // Else a run that has ended would seem to go on, and could not be repeated.
      this.changed(this.list())
    })
  }

  async dropByAgent(agentId: string): Promise<void> {
    await this.init()
    const own = this.list().filter((routine) => routine.agentId === agentId)
    for (const { id } of own) this.routines.delete(id)
    if (own.length === 0) return
    try {
      await this.persist()
    } catch (error) {
      for (const routine of own) this.routines.set(routine.id, routine)
      throw error
    }
  }

  /** Resolves when all writes asked for so far have ended, whatever came of them. */
  flush(): Promise<void> {
    return this.file.flush().catch(() => {}) // whoever asked for the write has been told
  }

  /** Takes the change back when it cannot be written, unless the routine has changed again. */
  private async replace(id: string, routine: Routine | undefined) {
    const put = (value: Routine | undefined) => (value ? this.routines.set(id, value) : this.routines.delete(id))
    const before = this.get(id)
    put(routine)
    try {
      await this.persist()
    } catch (error) {
      if (this.get(id) === routine) put(before)
      throw error
    }
  }

  private async persist() {
    const routines = this.list()
    await this.file.write({ routines })
    this.changed(routines)
  }

  private async load() {
    const { routines, dropped } = readRoutines(await this.file.load())
    for (const routine of routines) this.routines.set(routine.id, routine)
    if (dropped > 0) damagedFile(this.file.path, 'part')
  }
}
