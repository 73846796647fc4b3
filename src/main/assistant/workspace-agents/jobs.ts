import type { WorkspaceReport } from '#shared/assistant'

const SUMMARY = 2000
const REPORT = 5000

interface Job {
  workspaceId: string
  /** The pieces of work that are still under way. */
  open: number
  summaries: string[]
  error?: string
}

/** Tasks that the global agent gave. Each is reported once, when all that it led to has ended. */
export class DelegatedJobs {
  private readonly jobs = new Map<string, Job>()

  constructor(private readonly report: (report: WorkspaceReport) => void) {}

  has(requestId: string | undefined): requestId is string {
    return requestId !== undefined && this.jobs.has(requestId)
  }

  /** The turn of the workspace's agent is the job's first piece of work. */
  begin(requestId: string, workspaceId: string): void {
    this.jobs.set(requestId, { workspaceId, open: 1, summaries: [] })
  }

  /** A piece of work goes on that the job had lost, or the whole job with it. `lost`: the error by which it was told. */
  resume(requestId: string | undefined, workspaceId: string, lost?: string): void {
    const job = this.jobs.get(requestId ?? '')
    if (job && job.error === lost) job.error = undefined
    if (job) job.open++
    else if (requestId) this.begin(requestId, workspaceId)
  }

  /** Adds a piece of work, which ends by `finish`. */
  grow(requestId: string | undefined): void {
    const job = this.jobs.get(requestId ?? '')
    if (job) job.open++
  }

  note(requestId: string | undefined, { summary, error }: { summary?: string; error?: string }): void {
    const job = this.jobs.get(requestId ?? '')
    if (summary) job?.summaries.push(summary.slice(0, SUMMARY))
    if (job && error) job.error = error
  }

  finish(requestId: string | undefined, outcome: { summary?: string; error?: string } = {}): void {
    const job = this.jobs.get(requestId ?? '')
    if (!requestId || !job) return
    this.note(requestId, outcome)
    if (--job.open > 0) return
    this.jobs.delete(requestId)
    const { workspaceId, summaries, error } = job
    const text = [summaries.join('\n').slice(0, REPORT), error && `Ошибка: ${error}`].filter(Boolean).join('\n')
    this.report({
      requestId,
      workspaceId,
      text: text || 'Агент воркспейса не вернул результат',
      ...(error && { error }),
    })
  }

  /** Whatever is still under way, and does not go on all the same. */
  finishAll(workspaceId: string, error: string, goesOn: (requestId: string) => boolean = () => false): void {
    for (const [requestId, job] of [...this.jobs]) {
      if (job.workspaceId !== workspaceId || goesOn(requestId)) continue
      job.open = 1
      this.finish(requestId, { error })
    }
  }
}
