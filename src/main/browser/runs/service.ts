import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { isRecord, messageOf, settledWithin } from '#shared/base'
import type { BrowserRunConfig, BrowserRunRecord } from '#shared/browser'
import { atomicJsonFile } from '#shared/platform'
import type { ChatModel } from './decision/chat-model.ts'
import type { Helper } from './helper.ts'
import { checkRunRequest } from './request.ts'
import { type Commands, pursue, unlessStopped } from './run.ts'

const MAX_RUNS = 40
const MAX_WAIT_MS = 90_000

const CLOSED = 'Приложение было закрыто. Автоматического продолжения нет.'
const STOPPED = 'Задача остановлена.'
const TIME_OVER = 'Время задачи истекло.'

export interface RunServiceDeps {
  folder: string
  /** Undefined for a tab that has no page. */
  driver(paneId: string, tabId: string): Commands | undefined
  /** The tab that the last action has opened. */
  spawned(paneId: string, tabId: string): string | undefined
  /** Shows in the pane that an agent works there. */
  activity(paneId: string): void
  changed(): void
  config(): Promise<BrowserRunConfig>
  /** Connects to the model that decides. */
  model(config: BrowserRunConfig): Promise<ChatModel>
  helper(config: BrowserRunConfig, runId: string): Helper
}

interface Going {
  stop(reason: string): void
  ended: Promise<void>
}

/** A run that was going when the application ended does not go on. When that was nobody knows; it was not just now. */
function readRuns(value: unknown): BrowserRunRecord[] {
  const runs = (Array.isArray(value) ? value.filter(isRecord) : []) as unknown as BrowserRunRecord[]
  return runs.map((run) =>
    run.state === 'running'
      ? { ...run, state: 'interrupted', endedAt: run.endedAt ?? run.startedAt, message: CLOSED }
      : run,
  )
}

/** The runs of all browser panes, one at a time in each tab. */
export async function createRunService(deps: RunServiceDeps) {
  const file = atomicJsonFile<BrowserRunRecord[]>(join(deps.folder, 'runs.json'), {
    fallback: () => [],
    normalize: readRuns,
  })
  let runs = await file.load()
  const going = new Map<BrowserRunRecord, Going>()

  const isIn = (paneId: string, tabId: string) => (run: BrowserRunRecord) =>
    run.paneId === paneId && (run.activeTabId ?? run.tabId) === tabId
  const busy = (paneId: string, tabId: string) => [...going.keys()].some(isIn(paneId, tabId))

  function find(id: string, owner?: string): BrowserRunRecord {
    const run = runs.find((each) => each.id === id && (owner === undefined || each.owner === owner))
    if (!run) throw new Error('Задача не найдена')
    return run
  }

  /** The driver of the tab in which the run goes on. */
  function driverOf(run: BrowserRunRecord) {
    const tabId = run.activeTabId ?? run.tabId
    const opened = deps.spawned(run.paneId, tabId)
    if (opened) run.activeTabId = opened
    let driver = deps.driver(run.paneId, opened ?? tabId)
    if (!driver && run.activeTabId) {
      // A window for signing in closes itself when it is done.
      run.activeTabId = undefined
      driver = deps.driver(run.paneId, run.tabId)
    }
    if (!driver) throw new Error('Вкладка закрыта')
    deps.activity(run.paneId)
    return driver
  }

  async function carryOut(run: BrowserRunRecord, request: ReturnType<typeof checkRunRequest>, signal: AbortSignal) {
    try {
      const config = await deps.config()
      // A model on this computer may take minutes to load.
      const model = await unlessStopped(signal, () => deps.model(config))
      run.model = model.name
      await pursue({
        record: run,
        request,
        model,
        helper: deps.helper(config, run.id),
        minConfidence: config.minConfidence,
        guided: config.provider === 'local',
        driver: () => driverOf(run),
        changed: deps.changed,
        signal,
      })
    } catch (error) {
      const reason = signal.aborted ? String(signal.reason) : messageOf(error)
      run.state = reason === STOPPED ? 'cancelled' : reason === CLOSED ? 'interrupted' : 'needs_agent'
      run.message = reason
    }
    run.endedAt = Date.now()
    going.delete(run)
    await file.keep(runs)
    deps.changed()
  }

  return {
    busy,
    get running() {
      return going.size > 0
    },
    list: (paneId: string) => runs.filter((run) => run.paneId === paneId),

    /** Answers as soon as the run goes. */
    start(paneId: string, tabId: string, owner: string, wish: unknown): BrowserRunRecord {
      const request = checkRunRequest(wish)
      if (busy(paneId, tabId)) throw new Error('Во вкладке уже выполняется задача')
      if (!deps.driver(paneId, tabId)) throw new Error('Вкладка закрыта')
      const run: BrowserRunRecord = {
        id: randomUUID(),
        paneId,
        tabId,
        owner,
        goal: request.goal,
        state: 'running',
        startedAt: Date.now(),
        steps: 0,
        modelCalls: 0,
        inputTokens: 0,
        outputTokens: 0,
        events: [],
        message: 'Подготовка локальной модели…',
      }
      const controller = new AbortController()
      const timer = setTimeout(() => controller.abort(TIME_OVER), request.timeoutMs)
      const ended = carryOut(run, request, controller.signal).finally(() => clearTimeout(timer))
      going.set(run, { ended, stop: (reason) => controller.abort(reason) })
      runs = [run, ...runs].slice(0, MAX_RUNS)
      file.save(runs)
      deps.changed()
      return run
    },

    /** The run when it has ended, or as it stands when the time is up. */
    async wait(id: string, owner: string, ms: number): Promise<BrowserRunRecord> {
      const run = find(id, owner)
      const { ended } = going.get(run) ?? {}
      if (ended) await settledWithin(ended, Math.min(MAX_WAIT_MS, Math.max(0, ms)))
      return run
    },

    stop(id: string, owner?: string): void {
      const run = find(id, owner)
      const { stop } = going.get(run) ?? {}
      if (!stop) return
      run.message = 'Остановка…'
      stop(STOPPED)
      deps.changed()
    },

    stopPane(paneId: string): void {
      for (const [run, { stop }] of going) if (run.paneId === paneId) stop(STOPPED)
    },

    /** The user takes his browser away from agents. */
    stopAgents(): void {
      for (const [{ owner }, { stop }] of going) if (owner !== 'user') stop(STOPPED)
    },

    async dispose(): Promise<void> {
      const all = [...going.values()]
      for (const { stop } of all) stop(CLOSED)
      await Promise.all(all.map(({ ended }) => ended))
    },
  }
}
