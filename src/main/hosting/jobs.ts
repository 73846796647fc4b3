import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import type { DeployResult, HostingJob, HostingProgress } from '#shared/hosting'
import { messageOf } from '#shared/unknown'
import { HostError, SshError } from './errors.ts'

const MOST_JOBS = 30
const MOST_LINES = 400
const MOST_LOG_LINES = 40
const POLL_MS = 1_000

const COLOURS = /\x1b\[[\d;]*[a-z]|\r/gi

type NewJob = Pick<HostingJob, 'kind' | 'serverId' | 'app' | 'root' | 'by'>

/** The publications and preparations of this run, with their progress. */
export function createJobs(emit: (progress: HostingProgress) => void) {
  const jobs = new Map<string, HostingJob>()

  function tell(job: HostingJob, line?: string) {
    const { id: jobId, kind, serverId, app, by, state, error, result } = job
    const all = { jobId, kind, serverId, app, by, line, state, error, result }
    emit(
      Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined)) as unknown as HostingProgress,
    )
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
      const line = said.replace(COLOURS, '')
      job.lines = [...job.lines, line].slice(-MOST_LINES)
      tell(job, line)
    },
    finish(job: HostingJob, error?: unknown, result?: DeployResult) {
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
    newest: (count: number): HostingJob[] => [...jobs.values()].reverse().slice(0, count),

    /** The job once it has ended, or as it is when the time is up. */
    async wait(id: string, ms: number, signal?: AbortSignal): Promise<HostingJob> {
      const deadline = Date.now() + ms
      for (;;) {
        const job = jobs.get(id)
        if (!job) throw new HostError('NOT_FOUND', 'Задача не найдена: о старых задачах приложение не помнит')
        const left = deadline - Date.now()
        if (job.state !== 'running' || left <= 0) return job
        await pause(Math.min(POLL_MS, left), undefined, { signal }).catch(() => {
          throw new HostError('CANCELLED', 'Ожидание прервано')
        })
      }
    },
  }
}
