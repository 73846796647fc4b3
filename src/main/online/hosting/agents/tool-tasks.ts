import { randomUUID } from 'node:crypto'
import { withLog } from '../errors.ts'
import type { HostingService } from '../service.ts'
import { ago, jobTail, progress } from './texts.ts'

const MOST_TASKS = 50

/** A long operation that outlives the call which started it. */
export interface HostingToolTask {
  id: string
  paneId: string
  label: string
  serverId?: string
  startedAt: number
  /** What the operation says itself, beside the service's job. */
  lines: string[]
  done: boolean
  /** Settles when the operation has; never rejects. */
  promise: Promise<void>
  text?: string
  error?: Error
  /** The service's job that tells how it goes. */
  jobId?: string
}

/** Waits so long at most; true when the work has ended. The work goes on in any case. */
export async function within(work: Promise<unknown>, ms: number, signal: AbortSignal): Promise<boolean> {
  const cancelled = () => new Error('вызов отменён; операция на сервере продолжается')
  if (signal.aborted) throw cancelled()
  let timer: NodeJS.Timeout | undefined
  let cancel = () => {}
  try {
    return await Promise.race([
      work.then(() => true),
      new Promise<boolean>((resolve) => {
        timer = setTimeout(resolve, ms, false)
      }),
      new Promise<never>((_, reject) => {
        cancel = () => reject(cancelled())
        signal.addEventListener('abort', cancel)
      }),
    ])
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', cancel)
  }
}

export class ToolTasks {
  private readonly tasks = new Map<string, HostingToolTask>()
  private readonly last = new Map<string, string>()

  constructor(private readonly service: () => Promise<Pick<HostingService, 'jobs'>>) {}

  find = (id: string): HostingToolTask | undefined => this.tasks.get(id)
  /** The task that a pane started last. */
  lastOf = (paneId: string): string | undefined => this.last.get(paneId)

  start(
    given: Pick<HostingToolTask, 'paneId' | 'label' | 'serverId'>,
    run: (task: HostingToolTask) => Promise<string>,
  ): HostingToolTask {
    const task: HostingToolTask = {
      ...given,
      id: `t-${randomUUID().slice(0, 8)}`,
      startedAt: Date.now(),
      lines: [],
      done: false,
      promise: Promise.resolve(),
    }
    task.promise = run(task)
      .then(
        (text) => {
          task.text = text
        },
        (error) => {
          task.error = withLog(error)
        },
      )
      .finally(() => {
        task.done = true
      })
    this.tasks.set(task.id, task)
    this.last.set(task.paneId, task.id)
    if (this.tasks.size > MOST_TASKS) {
      const oldest = [...this.tasks.values()].find(({ done }) => done)
      if (oldest) this.tasks.delete(oldest.id)
    }
    return task
  }

  /** What came of the task, or how it goes when the time is up. */
  async wait(task: HostingToolTask, ms: number, signal: AbortSignal): Promise<string> {
    await within(task.promise, ms, signal)
    if (task.error) throw task.error
    if (task.done) return task.text || 'готово'
    const { jobs } = await this.service()
    const job = (task.jobId ? jobs.info(task.jobId) : null) ?? (task.serverId ? jobs.running(task.serverId) : null)
    const tail = jobTail(job) || progress(task.lines, 10)
    return `«${task.label}» ещё идёт (${ago(task.startedAt)}). Дождись: hosting_job id=${task.id}.${tail}`
  }
}
