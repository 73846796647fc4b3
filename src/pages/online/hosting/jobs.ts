import type { HostingJob, HostingProgress } from '#shared/online/hosting'

const MOST_LINES = 400

export type Jobs = Readonly<Record<string, HostingJob>>

/** The jobs of a new snapshot. Events may have brought more lines of a running one than the snapshot holds. */
export function mergeJobs(known: Jobs, listed: readonly HostingJob[]): Jobs {
  const merged = { ...known }
  for (const job of listed) {
    const lines = known[job.id]?.lines ?? []
    merged[job.id] = job.state === 'running' && lines.length > job.lines.length ? { ...job, lines } : job
  }
  return merged
}

export function withProgress(known: Jobs, { jobId, line, state, error, result, ...about }: HostingProgress): Jobs {
  const job = known[jobId] ?? { ...about, id: jobId, startedAt: Date.now(), lines: [], state: 'running' }
  const lines = line === undefined ? job.lines : [...job.lines, ...line.split('\n')].slice(-MOST_LINES)
  return { ...known, [jobId]: { ...job, lines, state, error: error ?? job.error, result: result ?? job.result } }
}

export const newestJob = (jobs: Jobs, isMeant: (job: HostingJob) => boolean): HostingJob | undefined =>
  Object.values(jobs)
    .filter(isMeant)
    .sort((one, other) => other.startedAt - one.startedAt)[0]
