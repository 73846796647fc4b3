import { mkdir, readdir, rm, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { serialQueue } from '#shared/base'
import { orMissing, PRIVATE_FOLDER } from '#shared/platform'
import { freeDataFolder } from '../browser/profile.ts'
import type { Clipboard } from '../types.ts'
import type { Partition, PartitionRules, ViewHandlers, WebView } from '../web-types.ts'
import { type AttachedPage, startWebProcess, type WebProcess } from './process.ts'
import { guardRequests } from './requests.ts'
import { createSurface } from './surface/surface.ts'
import { createView, type EngineView, type Family, type PageRules, type ViewDeps } from './view.ts'

/** Each process costs 60 MB and more; a user who closes one tab to open the next should not wait for a new one. */
const IDLE_MS = 15_000
/** Nobody waits for the end of one that rests. */
const IDLE_CLOSE_MS = 30_000

const CACHES = ['Default/Cache', 'Default/Code Cache', 'Default/GPUCache', 'GrShaderCache', 'ShaderCache']
/** With the service workers lies what sites have stored for themselves. */
const SITES = 'Default/Service Worker'

const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5, retryDelay: 300 })

export interface PartitionDeps {
  folder: string
  rules: PartitionRules
  /** The partition's pages have no network, and keep nothing. */
  sealed?: boolean
  scaleFactor(): number
  clipboard: Clipboard
  idleMs?: number
}

export type WholeView = EngineView & WebView

export interface EnginePartition extends Partition {
  /** `page`: other rules for this page than the partition's. */
  createView(handlers: ViewHandlers, page?: PageRules): WholeView
  /** Ends the views and the process, which writes the cookies. */
  stop(): Promise<void>
}

export function createPartition({
  folder,
  rules,
  sealed = false,
  scaleFactor,
  clipboard,
  idleMs = IDLE_MS,
}: PartitionDeps): EnginePartition {
  /** Starts, stops and work on the folder, one at a time. */
  const turns = serialQueue()
  /** With the id of its target, once it has one. */
  const views = new Map<EngineView, string>()
  let running: WebProcess | undefined
  let idle: NodeJS.Timeout | undefined

  const viewOf = (targetId: string) => [...views].find(([, id]) => id && id === targetId)?.[0]

  async function start(): Promise<WebProcess> {
    if (running) return running
    await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER })
    await utimes(folder, new Date(), new Date())
    const started = await startWebProcess({
      folder,
      sealed,
      rules,
      scaleFactor: scaleFactor(),
      viewWith: (frameId) => [...views.keys()].find(({ frames }) => frames.has(frameId)),
      onFacts: (targetId, facts) => viewOf(targetId)?.takeFacts(facts),
      onLocalRefused(origin) {
        for (const view of views.keys()) view.takeRefusal(origin)
      },
      onCovered() {
        for (const view of views.keys()) view.noteDropping(Date.now())
      },
      onPageGone: (targetId) => viewOf(targetId)?.end('page'),
      onExit() {
        running = undefined
        for (const [view, targetId] of [...views]) if (targetId) view.end('lost')
      },
    })
    // At once: a browser that dies from here on is forgotten by `onExit`.
    running = started
    return started
  }

  async function stopWhenIdle() {
    if (!running || views.size > 0) return
    if (running.isDownloading()) return planStop()
    await running.close(IDLE_CLOSE_MS)
  }

  function planStop() {
    clearTimeout(idle)
    // Stopping fails only when the process has died, which was the aim.
    idle = setTimeout(() => turns.run(stopWhenIdle).catch(() => {}), idleMs).unref()
  }

  const ownRules: PageRules = {
    scripts: rules.scripts,
    guard: (session, deps) => guardRequests(session, deps, rules),
  }

  function newView(handlers: ViewHandlers, pageRules = ownRules, family?: Family): WholeView {
    const adopt: ViewDeps['adopt'] = (process, page, own, kin) => give(newView(own, pageRules, kin), process, page)
    const view = createView({ rules: pageRules, handlers, adopt, family })
    views.set(view, '')
    view.on('closed', () => {
      views.delete(view)
      if (views.size === 0) planStop()
    })
    return Object.assign(view, { surface: createSurface(view, clipboard) })
  }

  function give(view: WholeView, process: WebProcess, page: AttachedPage): WholeView {
    if (views.has(view)) views.set(view, page.targetInfo.targetId)
    view.attach(process, page)
    return view
  }

  function stopThen(work: () => Promise<unknown>) {
    for (const view of [...views.keys()]) view.close()
    return turns.run(async () => {
      await running?.close()
      await work()
    })
  }

  const removeAll = async (names: readonly string[]) => {
    await freeDataFolder(folder)
    await Promise.all(names.map((name) => remove(join(folder, name))))
  }

  return {
    createView(handlers, page) {
      const view = newView(handlers, page)
      turns
        .run(() => (view.isClosed() ? undefined : start()))
        .then(async (process) => process && give(view, process, await process.openPage()))
        .catch((error) => view.isClosed() || view.fail(error))
      return view
    },

    applyRules: async () => running?.reach.applyRules(),

    clearCaches: () =>
      turns.run(async () => {
        if (running) return running.tellTab({ clearCaches: true })
        await removeAll([...CACHES, SITES])
      }),

    trimCaches: () => turns.run(async () => (running ? undefined : removeAll(CACHES))),

    erase: ({ keepFolder }) =>
      stopThen(async () => {
        // The browser's helpers write for a moment after its end, also new files.
        await freeDataFolder(folder)
        await removeAll(keepFolder ? ((await orMissing(readdir(folder))) ?? []) : [''])
      }),

    stop: () => stopThen(async () => {}),
  }
}
