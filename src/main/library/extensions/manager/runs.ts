import { messageOf } from '#shared/base'
import type { ExtensionStore } from '../packages/index.ts'
import type { ExtensionRuntime, ExtensionRuntimes } from '../runtime/index.ts'

const IDLE_CHECK_MS = 5000
/** An extension that is used again soon need not start anew. */
const IDLE_MS = 15_000

const STOPPED = 'Расширение остановлено'
const FAILED = 'Ошибка активации'
const DIED = 'Процесс расширения завершился'

export interface RunsDeps {
  store: Pick<ExtensionStore, 'get' | 'save' | 'packageDir' | 'digestOf'>
  runtimes: Pick<ExtensionRuntimes, 'create'>
  log(id: string, message: string): void
  changed(): void
  /** The extension has open requests. */
  isBusy(id: string): boolean
  /** Drops all that the extension had registered or begun. Not called when it ended for want of work. */
  ended(id: string): void
}

interface Run {
  usedAt: number
  started?: Promise<ExtensionRuntime>
  /** There as soon as the package has passed its check. */
  runtime?: ExtensionRuntime
}

/** The extensions that run now: each starts when it is first needed, and ends when it has nothing to do. */
export class Runs {
  private readonly runs = new Map<string, Run>()
  private surfaceVisible = true
  private idleTimer: NodeJS.Timeout | undefined

  constructor(private readonly deps: RunsDeps) {}

  runtimeOf(id: string): ExtensionRuntime | undefined {
    return this.runs.get(id)?.runtime
  }

  all(): [id: string, runtime: ExtensionRuntime][] {
    return [...this.runs].flatMap(([id, { runtime }]) => (runtime ? [[id, runtime]] : []))
  }

  async activate(id: string): Promise<ExtensionRuntime> {
    if (!this.deps.store.get(id).enabled) throw new Error('Расширение выключено')
    const run: Run = this.runs.get(id) ?? { usedAt: 0 }
    this.runs.set(id, run)
    run.usedAt = Date.now()
    run.started ??= this.start(id, run)
    return run.started
  }

  stop(id: string): void {
    this.end(id)
    this.deps.ended(id)
    this.deps.changed()
  }

  setSurfaceVisible(visible: boolean): void {
    this.surfaceVisible = visible
    for (const [, runtime] of this.all()) runtime.setSurfaceVisible(visible)
  }

  dispose(): void {
    for (const id of this.runs.keys()) {
      this.end(id)
      this.deps.ended(id)
    }
  }

  private async start(id: string, run: Run): Promise<ExtensionRuntime> {
    const { store, runtimes, log, changed } = this.deps
    const isCurrent = () => this.runs.get(id) === run
    const record = store.get(id)
    try {
      if ((await store.digestOf(id)) !== record.hash) throw new Error('Нарушена целостность пакета')
      // The extension may have been switched off meanwhile.
      if (!isCurrent()) throw new Error(STOPPED)
    } catch (error) {
      if (isCurrent()) this.runs.delete(id)
      throw error
    }
    const failed = () => isCurrent() && this.fail(id, DIED)
    run.runtime = runtimes.create({ manifest: record.manifest, folder: store.packageDir(id), failed })
    run.runtime.setSurfaceVisible(this.surfaceVisible)
    try {
      await run.runtime.activate()
    } catch (error) {
      if (!isCurrent()) throw new Error(STOPPED)
      log(id, messageOf(error))
      this.fail(id, FAILED)
      throw new Error(FAILED)
    }
    if (record.error || !record.staysOnFailure) {
      Object.assign(record, { error: undefined, staysOnFailure: true })
      this.saveSoon()
    }
    this.watchIdle()
    changed()
    return run.runtime
  }

  private fail(id: string, reason: string) {
    const { store, log } = this.deps
    store.get(id).error = reason
    log(id, reason)
    this.stop(id)
    this.saveSoon()
  }

  private saveSoon() {
    this.deps.store.save().catch((error) => console.error('[extensions]', error))
  }

  private end(id: string) {
    const run = this.runs.get(id)
    this.runs.delete(id)
    run?.runtime?.dispose()
    if (this.runs.size > 0) return
    clearTimeout(this.idleTimer)
    this.idleTimer = undefined
  }

  private mayEnd = (id: string) => !this.deps.store.get(id).grants.includes('background')

  private watchIdle() {
    this.idleTimer ??= setTimeout(() => {
      this.idleTimer = undefined
      for (const [id, runtime] of this.all()) this.endIfIdle(id, runtime)
      if ([...this.runs.keys()].some(this.mayEnd)) this.watchIdle()
    }, IDLE_CHECK_MS).unref()
  }

  /** What the extension has registered stays: a session that chooses the extension starts it again. */
  private endIfIdle(id: string, runtime: ExtensionRuntime) {
    const { usedAt = 0 } = this.runs.get(id) ?? {}
    if (!this.mayEnd(id) || runtime.hasWork() || this.deps.isBusy(id) || Date.now() - usedAt <= IDLE_MS) return
    this.end(id)
    this.deps.changed()
  }
}
