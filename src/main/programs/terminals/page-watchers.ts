import type { Broadcast, EventChannel, Payload } from '#bridge'
import type { AppPage } from '#desktop'

/** Sends an event to every application page but one. */
export interface PageSender {
  broadcast: Broadcast<AppPage>
}

/** A pane that prints without a pause is announced twice a second. */
const ACTIVITY_MS = 500

/**
 * Which pages draw a pane's output, want to hear of activity, and show a pane on the screen. A page that loads
 * another document, crashes or is destroyed is forgotten; the new document registers for itself.
 */
export class PageWatchers {
  private readonly panes = new Map<string, Set<AppPage>>()
  private readonly activity = new Set<AppPage>()
  private readonly activityAt = new Map<string, number>()
  private readonly shown = new Map<AppPage, ReadonlySet<string>>()
  private readonly followed = new WeakSet<AppPage>()

  /** `onUnwatched` is told when the last page leaves a pane. */
  constructor(private readonly onUnwatched: (paneId: string) => void) {}

  watchPane(paneId: string, page: AppPage): void {
    this.follow(page)
    const pages = this.panes.get(paneId)
    if (pages) pages.add(page)
    else this.panes.set(paneId, new Set([page]))
  }

  unwatchPane(paneId: string, page: AppPage): void {
    const pages = this.panes.get(paneId)
    if (!pages?.delete(page) || pages.size > 0) return
    this.panes.delete(paneId)
    this.onUnwatched(paneId)
  }

  isWatched(paneId: string): boolean {
    return this.panes.has(paneId)
  }

  watchActivity(page: AppPage, on: boolean): void {
    this.follow(page)
    if (on) this.activity.add(page)
    else this.activity.delete(page)
  }

  /** Replaces the panes that the page shows on the screen. */
  show(page: AppPage, paneIds: readonly string[]): void {
    this.follow(page)
    this.shown.set(page, new Set(paneIds))
  }

  isShown(paneId: string): boolean {
    return [...this.shown.values()].some((paneIds) => paneIds.has(paneId))
  }

  /** Sends the event to the pages that watch the pane; false when there was none. */
  send<Channel extends EventChannel>(paneId: string, channel: Channel, payload: Payload<Channel>): boolean {
    let reached = false
    for (const page of this.panes.get(paneId) ?? []) {
      if (page.isDestroyed()) continue
      page.send(channel, payload)
      reached = true
    }
    return reached
  }

  pingActivity(paneId: string): void {
    if (this.activity.size === 0) return
    const now = performance.now()
    if (now - (this.activityAt.get(paneId) ?? Number.NEGATIVE_INFINITY) <= ACTIVITY_MS) return
    this.activityAt.set(paneId, now)
    const ts = Date.now()
    for (const page of this.activity) if (!page.isDestroyed()) page.send('pty:activity', { paneId, ts })
  }

  /** The pane's process ended; its watchers stay, for the next one. */
  paneEnded(paneId: string): void {
    this.activityAt.delete(paneId)
  }

  private follow(page: AppPage) {
    if (this.followed.has(page)) return
    this.followed.add(page)
    page.on('destroyed', () => this.forget(page))
    page.on('gone', () => this.forget(page))
    page.on('navigated', ({ sameDocument }) => {
      if (!sameDocument) this.forget(page)
    })
  }

  private forget(page: AppPage) {
    for (const paneId of this.panes.keys()) this.unwatchPane(paneId, page)
    this.activity.delete(page)
    this.shown.delete(page)
  }
}
