import { isRecord, serialQueue } from '#shared/base'
import {
  type BrowserCheckEvent,
  type BrowserCheckRun,
  type BrowserCheckStart,
  type BrowserChecks,
  type BrowserScenario,
  isAssertion,
  parseBrowserScenario,
  type SavedBrowserScenario,
} from '#shared/browser'
import { type CheckSession, carryOut, type RunValues } from './steps.ts'
import { createStore, digestOf } from './store.ts'

const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i
const INPUT_LENGTH = 20_000
const STOPPED = 'Остановлено пользователем'
const FAILED = 'Шаг не прошёл. Проверьте страницу и параметры; автоматического повтора не было.'

export interface ChecksDeps {
  directory: string
  /** A browser of its own for one run, without the user's logins. */
  open(scenario: BrowserScenario): Promise<CheckSession>
  /** A scenario was stored, or a run has gone on. */
  changed(): void
}

function checkValues({ steps }: BrowserScenario, { inputs, uploads }: BrowserCheckStart) {
  for (const step of steps) {
    if (step.kind !== 'type' && step.kind !== 'upload') continue
    const given = (step.kind === 'type' ? inputs : uploads)[step.input]
    const isSound =
      typeof given === 'string' &&
      (step.kind === 'upload' ? given !== '' : given.length <= INPUT_LENGTH && !given.includes('\0'))
    if (!isSound) throw new Error(`Заполните входной параметр: ${step.input}`)
  }
}

function failureText(error: unknown): string {
  const code = isRecord(error) ? error.code : undefined
  return typeof code === 'string' && /^[a-z_]{1,60}$/.test(code) ? `Ошибка: ${code}` : FAILED
}

/** Saved checks and their runs, of which there is one at a time. */
export class BrowserChecksService {
  private readonly store
  private readonly writes = serialQueue()
  private loaded: Promise<BrowserChecks> | undefined
  private running: { id: string; stop: AbortController; done: Promise<void> } | undefined
  private disposed = false

  constructor(private readonly deps: ChecksDeps) {
    this.store = createStore(deps.directory)
  }

  async list(): Promise<BrowserChecks> {
    return structuredClone(await this.load())
  }

  async save(value: unknown, expectedDigest?: string): Promise<SavedBrowserScenario> {
    if (isRecord(value) && value.version !== 1) throw new Error('Некорректная версия или ID сценария')
    const scenario = parseBrowserScenario(value)
    const all = await this.load()
    return this.writes.run(async () => {
      const known = all.scenarios.findIndex((saved) => saved.scenario.id === scenario.id)
      if (known >= 0 && all.scenarios[known]!.digest !== expectedDigest)
        throw new Error('Сценарий изменился. Перечитайте его перед сохранением.')
      const saved = { scenario, digest: digestOf(scenario), updatedAt: Date.now() }
      await this.store.saveScenario(saved)
      all.scenarios.splice(known < 0 ? all.scenarios.length : known, 1, saved)
      this.deps.changed()
      return structuredClone(saved)
    })
  }

  async start(input: BrowserCheckStart): Promise<BrowserCheckRun> {
    const { id, scenarioId, digest, confirmed } = input
    const all = await this.load()
    if (!UUID.test(id)) throw new Error('Нужен уникальный ID запуска')
    const same = all.runs.find((run) => run.id === id)
    if (same) {
      if (same.scenarioId !== scenarioId || same.digest !== digest) throw new Error('ID запуска уже занят')
      return structuredClone(same)
    }
    const saved = all.scenarios.find(({ scenario }) => scenario.id === scenarioId)
    if (!confirmed || saved?.digest !== digest) throw new Error('Подтвердите точный сценарий и его внешние действия')
    if (this.running) throw new Error('Дождитесь завершения текущей проверки или остановите её')
    const { scenario } = saved
    checkValues(scenario, input)

    const run: BrowserCheckRun = {
      id,
      scenarioId,
      title: scenario.title,
      digest,
      startedAt: Date.now(),
      state: 'running',
      events: [],
      assertions: 0,
    }
    all.runs.unshift(run)
    const stop = new AbortController()
    const values = { inputs: { ...input.inputs }, uploads: { ...input.uploads } }
    // Set before anything is awaited: a second start must see it.
    const begun = this.stored(all)
    const done = begun.then(() => this.carryOut(all, run, scenario, values, stop.signal))
    const failed = (error: unknown) => {
      console.error('[browser-checks]', error)
      this.running = undefined
      // The run could not even be written down: the caller is told, and nothing has run.
      if (run.state === 'running') all.runs.splice(all.runs.indexOf(run), 1)
    }
    this.running = { id, stop, done: done.catch(failed) }
    await begun
    return structuredClone(run)
  }

  stop(runId: string): void {
    if (this.running?.id === runId) this.running.stop.abort()
  }

  /** As a data: address. */
  async screenshot(runId: string, step: unknown): Promise<string> {
    const { runs } = await this.load()
    const events = UUID.test(runId) ? runs.find(({ id }) => id === runId)?.events : undefined
    const isStep = Number.isInteger(step) && Number(step) >= 0 && Number(step) < 100
    if (!isStep || !events?.some((event) => event.step === step && event.screenshot))
      throw new Error('Снимок не найден')
    return `data:image/png;base64,${(await this.store.readPicture(runId, Number(step))).toString('base64')}`
  }

  /** What still runs counts as interrupted when the application starts again. */
  async dispose(): Promise<void> {
    this.disposed = true
    this.running?.stop.abort()
    await this.running?.done
    await this.writes.settled()
  }

  private load(): Promise<BrowserChecks> {
    this.loaded ??= this.store.load()
    return this.loaded
  }

  private async stored({ runs }: BrowserChecks): Promise<void> {
    if (this.disposed) return
    // On a full disk too: else a run that has ended would seem to go on.
    await this.writes.run(() => this.store.saveRuns(runs)).finally(this.deps.changed)
  }

  private async carryOut(
    all: BrowserChecks,
    run: BrowserCheckRun,
    scenario: BrowserScenario,
    values: RunValues,
    signal: AbortSignal,
  ) {
    const tell = (event: Omit<BrowserCheckEvent, 'seq' | 'at'>) => {
      run.events.push({ seq: run.events.length + 1, at: Date.now(), ...event })
      return this.stored(all)
    }
    let step = -1
    let outcome: BrowserCheckRun['state'] = 'failed'
    let session: CheckSession | undefined
    const stopped = new Promise<never>((_resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason))
    })
    stopped.catch(() => {}) // the run may have ended before
    /** A stop does not wait for what the page is doing. */
    const orStopped = <T>(work: Promise<T>) => {
      work.catch(() => {})
      return Promise.race([work, stopped])
    }
    try {
      await tell({ step, state: 'running', message: 'Открытие начальной страницы' })
      signal.throwIfAborted()
      session = await this.deps.open(scenario)
      const { driver } = session
      await orStopped(driver.navigate(scenario.startUrl))
      for (const each of scenario.steps) {
        step++
        await tell({ step, state: 'running', message: each.kind })
        await orStopped(carryOut(session, each, values, signal))
        const { path } = await orStopped(driver.screenshot())
        await this.store.keepPicture(run.id, step, path)
        if (isAssertion(each)) run.assertions++
        await tell({ step, state: 'passed', message: each.kind, screenshot: true })
      }
      outcome = 'passed'
    } catch (error) {
      if (signal.aborted) outcome = 'cancelled'
      const message = signal.aborted ? STOPPED : failureText(error)
      const state = signal.aborted ? ('cancelled' as const) : ('failed' as const)
      run.events.push({ seq: run.events.length + 1, at: Date.now(), step, state, message })
    }
    await session?.close().catch((error) => console.error('[browser-checks] сеанс не закрылся:', error))
    // Told last: from then on the user may start the next one.
    Object.assign(run, { state: outcome, endedAt: Date.now() })
    this.running = undefined
    await this.stored(all)
  }
}
