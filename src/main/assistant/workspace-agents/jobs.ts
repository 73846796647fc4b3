import type { WorkspaceReport } from '#shared/assistant'
import { cut } from '#shared/base'
import type { JobError, JobNews } from './records.ts'

const SUMMARY = 2000
const REPORT = 5000

type JobOutcome = Partial<JobError> & { summary?: string }

interface Job {
  workspaceId: string
  /** The pieces of work that are still under way. */
  open: number
  /** The human's own words, when the task was made of what an agent had answered. */
  said?: string
}

const isSame = (a: Partial<JobError>, b: Partial<JobError>) => a.error === b.error && a.title === b.title

/** Tasks that the global agent gave. Each is reported once, when all that it led to has ended. */
export class DelegatedJobs {
  private readonly jobs = new Map<string, Job>()
  private isClosed = false

  /** `news`: what has come of them so far. It outlives the application. */
  constructor(
    private readonly news: Map<string, JobNews>,
    private readonly changed: () => void,
    private readonly report: (report: WorkspaceReport) => void,
  ) {}

  /** What merely ends with the application has not failed, and is told after the next start. */
  close(): void {
    this.isClosed = true
    this.jobs.clear()
  }

  has(requestId: string | undefined): requestId is string {
    return requestId !== undefined && this.jobs.has(requestId)
  }

  /** The turn of the workspace's agent is the job's first piece of work. */
  begin(requestId: string, workspaceId: string, said?: string): void {
    if (!this.isClosed) this.jobs.set(requestId, { workspaceId, open: 1, said })
  }

  saidFor(requestId: string | undefined): string | undefined {
    return this.jobs.get(requestId ?? '')?.said
  }

  /** A piece of work goes on that the job had lost, or the whole job with it. `lost`: the error by which it was told. */
  resume(requestId: string | undefined, workspaceId: string, lost: Partial<JobError> = {}): void {
    const news = this.news.get(requestId ?? '')
    if (news) news.errors = news.errors.filter((error) => !isSame(error, lost))
    if (this.has(requestId)) this.grow(requestId)
    else if (requestId) this.begin(requestId, workspaceId)
  }

  /** Adds a piece of work, which ends by `finish`. */
  grow(requestId: string | undefined): void {
    const job = this.jobs.get(requestId ?? '')
    if (job) job.open++
  }

  note(requestId: string | undefined, { summary, error, title }: JobOutcome): void {
    const job = this.jobs.get(requestId ?? '')
    if (!requestId || !job || !(summary || error)) return
    const news = this.news.get(requestId) ?? { workspaceId: job.workspaceId, summaries: [], errors: [] }
    if (summary) news.summaries.push(cut(summary, SUMMARY))
    if (error) news.errors = [...news.errors.filter((other) => !isSame(other, { error, title })), { error, title }]
    this.news.set(requestId, news)
    this.changed()
  }

  finish(requestId: string | undefined, outcome: JobOutcome = {}): void {
    const job = this.jobs.get(requestId ?? '')
    if (!requestId || !job) return
    this.note(requestId, outcome)
    if (--job.open > 0) return
    const { summaries, errors } = this.news.get(requestId) ?? { summaries: [], errors: [] }
    this.jobs.delete(requestId)
    if (this.news.delete(requestId)) this.changed()
    // Of several panes, it must be plain which one has failed.
    const failures = errors.map(({ error, title }) => (title ? `«${title}»: ${error}` : error)).join('; ')
    const text = [cut(summaries.join('\n'), REPORT), failures && `Ошибка: ${failures}`].filter(Boolean).join('\n')
    const error = errors.at(-1)?.error
    this.report({
      requestId,
      workspaceId: job.workspaceId,
      text: text || 'Агент воркспейса не вернул результат',
      ...(error && { error }),
    })
  }

  /** Nothing more comes of a job that had ended with the application: what had come of it by then is its report. */
  conclude(requestId: string, lost: readonly JobError[]): void {
    const news = this.news.get(requestId)
    if (!news || this.has(requestId)) return
    this.resume(requestId, news.workspaceId)
    for (const error of lost) this.note(requestId, error)
    this.finish(requestId)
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
