import { join } from 'node:path'
import type { FsChange } from '#shared/project/files'
import type { TreeListener, TreeWatcher } from './tree-watcher.ts'

/** Counted from the first change, and not extended: a steady stream of them must show too. */
const WATCH_COALESCE_MS = 300
/** Beyond this many paths an event names the root instead. */
const MOST_PATHS = 5_000
/** How soon a root that went away, or could not be watched, is tried again. */
const RETRY_MS = 2_000

interface WatchedRoot {
  count: number
  watcher?: TreeWatcher
  pending: Set<string>
  timer?: NodeJS.Timeout
  retry?: NodeJS.Timeout
}

export interface HubDeps {
  emit(change: FsChange): void
  watchTree(root: string, listener: TreeListener): TreeWatcher
}

/** One watcher for each root, however many want it, and its changes in batches. Roots are plain absolute paths. */
export class FsWatchHub {
  readonly #roots = new Map<string, WatchedRoot>()
  readonly #deps: HubDeps

  constructor(deps: HubDeps) {
    this.#deps = deps
  }

  /** Resolves once changes are being noticed. */
  async watch(root: string): Promise<void> {
    const watched = this.#roots.get(root) ?? { count: 0, pending: new Set<string>() }
    this.#roots.set(root, watched)
    if (++watched.count === 1) this.#start(root, watched)
    await watched.watcher?.ready
  }

  unwatch(root: string): void {
    const watched = this.#roots.get(root)
    if (!watched || --watched.count > 0) return
    clearTimeout(watched.timer)
    clearTimeout(watched.retry)
    watched.watcher?.close()
    this.#roots.delete(root)
  }

  #start(root: string, watched: WatchedRoot): void {
    watched.watcher = this.#deps.watchTree(root, {
      changed: (name) => this.#note(root, watched, name),
      // The pane's tree says what is wrong with the folder.
      lost: () => {
        watched.watcher?.close()
        watched.watcher = undefined
        clearTimeout(watched.retry)
        watched.retry = setTimeout(() => this.#resume(root, watched), RETRY_MS).unref()
      },
    })
  }

  #resume(root: string, watched: WatchedRoot): void {
    this.#start(root, watched)
    // Anything may have happened meanwhile.
    void watched.watcher?.ready.then(() => watched.watcher && watched.count > 0 && this.#note(root, watched, ''))
  }

  #note(root: string, watched: WatchedRoot, name: string): void {
    const { pending } = watched
    pending.add(pending.size < MOST_PATHS ? join(root, name) : root)
    watched.timer ??= setTimeout(() => {
      const paths = [...pending]
      pending.clear()
      watched.timer = undefined
      this.#deps.emit({ root, paths, ts: Date.now() })
    }, WATCH_COALESCE_MS).unref()
  }
}
