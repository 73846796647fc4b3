import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { messageOf } from '#shared/base'
import type { DeployResult, HostingJob, HostingProgress } from '#shared/online/hosting'
import { HostError, plainLog, SshError } from './errors.ts'

const MOST_JOBS = 30
const MOST_LINES = 400
const MOST_LOG_LINES = 40
const POLL_MS = 1_000
/** A build may print thousands of lines a second, and one event for each would hold up every key. */
const TELL_MS = 50

type NewJob = Pick<HostingJob, 'kind' | 'serverId' | 'app' | 'root' | 'by'>

/** The publications and preparations of this run, with their progress. */
export function createJobs(emit: (progress: HostingProgress) => void) {
  const jobs = new Map<string, HostingJob>()
  /** New lines that the pages don't know yet. */
  const untold = new Map<HostingJob, string[]>()

  function tell(job: HostingJob, line?: string) {
    const { id: jobId, kind, serverId, app, by, state, error, result } = job
    const all = { jobId, kind, serverId, app, by, line, state, error, result }
    emit(
      Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined)) as unknown as HostingProgress,
    )
  }

  function tellLines(job: HostingJob) {
    const lines = untold.get(job)
    untold.delete(job)
    if (lines) tell(job, lines.slice(-MOST_LINES).join('\n'))
  }

  function start(given: NewJob): HostingJob {
    const job: HostingJob = { ...given, id: randomUUID(), startedAt: Date.now(), lines: [], state: 'running' }
    jobs.set(job.id, job)
    if (jobs.size > MOST_JOBS) {
      const oldest = [...jobs.values()].find(({ state }) => state !== 'running')
      if (oldest) jobs.delete(oldest.id)
    }
    tell(job)
    return job
  }

  return {
    start,
    line(job: HostingJob, said: string) {
      const line = plainLog(said)
      job.lines = [...job.lines, line].slice(-MOST_LINES)
      const waiting = untold.get(job)
      if (waiting) waiting.push(line)
      else {
        untold.set(job, [line])
        setTimeout(tellLines, TELL_MS, job)
      }
    },
    finish(job: HostingJob, error?: unknown, result?: DeployResult) {
      tellLines(job)
      job.state = error === undefined ? 'done' : 'failed'
      if (error !== undefined) {
        job.error = messageOf(error)
        const log = error instanceof HostError ? error.log : error instanceof SshError ? error.detail : ''
        if (log) job.lines = [...job.lines, ...log.split('\n').slice(-MOST_LOG_LINES)]
      }
      job.result = result
      tell(job)
    },
    info: (id: string): HostingJob | null => jobs.get(id) ?? null,
    running: (serverId: string): HostingJob | null =>
      [...jobs.values()].findLast((job) => job.serverId === serverId && job.state === 'running') ?? null,
    /** The apps whose publications end with the application. */
    publishing: (): string[] =>
      [...jobs.values()].flatMap(({ kind, state, app }) =>
        kind === 'deploy' && state === 'running' && app ? [app] : [],
      ),
    /** The newest jobs as they are now. A page that gets them here must not hear of the same lines later. */
    newest(count: number): HostingJob[] {
      for (const job of untold.keys()) tellLines(job)
      return [...jobs.values()]
        .reverse()
        .slice(0, count)
        .map((job) => ({ ...job }))
    },

    /** The job once it has ended, or as it is when the time is up. */
    async wait(id: string, ms: number, signal?: AbortSignal): Promise<HostingJob> {
      const deadline = performance.now() + ms
      for (;;) {
        const job = jobs.get(id)
        if (!job) throw new HostError('NOT_FOUND', 'Задача не найдена: о старых задачах приложение не помнит')
        const left = deadline - performance.now()
        if (job.state !== 'running' || left <= 0) return job
        await pause(Math.min(POLL_MS, left), undefined, { signal }).catch(() => {
          throw new HostError('CANCELLED', 'Ожидание прервано')
        })
      }
    },
  }
}

export type Jobs = ReturnType<typeof createJobs>
