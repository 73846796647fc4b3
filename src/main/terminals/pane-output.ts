import { TermModeTracker } from '#daemon/terminals'
import type { PaneLaunch, PtyDataEvent, PtyExitEvent, PtySnapshot } from '#shared/terminals'
import type { PtyBackend } from './backend.ts'
import type { ScrollbackMirror } from './mirror.ts'
import type { PaneNeighbours } from './neighbours.ts'
import type { PageSender, PageWatchers } from './page-watchers.ts'

/**
 * Above so many unparsed characters an acknowledgement waits for the mirror. Without it a program that floods
 * while no window watches would fill the memory faster than the mirror can read.
 */
const MIRROR_BACKLOG = 256 * 1024

export interface PaneOutputDeps {
  backend(): PtyBackend
  mirror: ScrollbackMirror
  watchers: PageWatchers
  pages: PageSender
  neighbours: PaneNeighbours
}

/** What is known of a pane's running process. */
interface LivePane {
  /** the last batch that passed here */
  seq: number
  modes?: TermModeTracker
  launch?: PaneLaunch
  /** the pane is gone, and its process is being ended */
  deleted?: boolean
}

/** Carries the output of all panes from the back-end to the mirror and to the pages that watch. */
export class PaneOutput {
  private readonly live = new Map<string, LivePane>()
  private lastSnapshot: Promise<unknown> = Promise.resolve()

  constructor(private readonly deps: PaneOutputDeps) {}

  /** The sink of every back-end. Other channels go to all pages as they are. */
  readonly emitPty = (channel: string, payload: unknown): void => {
    if (channel === 'pty:data') this.data(payload as PtyDataEvent)
    else if (channel === 'pty:exit') this.exit(payload as PtyExitEvent)
    else this.deps.pages.broadcast(channel, payload)
  }

  termModeTracker(paneId: string): TermModeTracker {
    const pane = this.pane(paneId)
    pane.modes ??= new TermModeTracker()
    return pane.modes
  }

  launchOf(paneId: string): PaneLaunch | undefined {
    return this.live.get(paneId)?.launch
  }

  /** Every pane that this run of the application has started and that has not ended. */
  launches(): [paneId: string, launch: PaneLaunch][] {
    return [...this.live].flatMap(([paneId, { launch }]) => (launch ? [[paneId, launch]] : []))
  }

  noteLaunch(paneId: string, launch: PaneLaunch): void {
    this.pane(paneId).launch = launch
  }

  /** What the process of a deleted pane prints as it ends must not begin a new history. */
  noteDeleted(paneId: string): void {
    this.pane(paneId).deleted = true
  }

  /** A page has drawn the pane's output up to the batch `seq`. */
  acknowledge(paneId: string, seq: number): void {
    const { backend, mirror } = this.deps
    if (mirror.backlog(paneId) <= MIRROR_BACKLOG) backend().ack(paneId, seq)
    else mirror.afterParsed(paneId, () => backend().ack(paneId, seq))
  }

  /** The modes that a fresh terminal needs before the pane's output is drawn into it. */
  restorePrefix(paneId: string, options?: { alt: boolean }): string {
    return this.live.get(paneId)?.modes?.restorePrefix(options) ?? ''
  }

  /** One at a time, in the order of the requests; null when the pane has no process. */
  snapshot(paneId: string): Promise<PtySnapshot | null> {
    const snapshot = this.lastSnapshot
      .catch(() => {}) // whoever asked for it was told
      .then(() => new Promise(setImmediate))
      .then(() => this.takeSnapshot(paneId))
    this.lastSnapshot = snapshot
    return snapshot
  }

  private async takeSnapshot(paneId: string): Promise<PtySnapshot | null> {
    const { backend, mirror } = this.deps
    if (!backend().has(paneId)) return null
    backend().resetFlow(paneId)
    const snapshot = await mirror.snapshot(paneId, () => this.live.get(paneId)?.seq ?? 0)
    if (!snapshot) return null
    const { data, cols, rows, mark } = snapshot
    return {
      data: data + this.restorePrefix(paneId, { alt: false }),
      cols,
      rows,
      seq: mark,
      launch: this.launchOf(paneId),
    }
  }

  private pane(paneId: string): LivePane {
    const known = this.live.get(paneId)
    if (known) return known
    const pane: LivePane = { seq: 0 }
    this.live.set(paneId, pane)
    return pane
  }

  /** The mirror comes before the pages, so that a snapshot holds every batch up to its number. */
  private data(event: PtyDataEvent) {
    const { mirror, watchers, neighbours } = this.deps
    const { paneId, data, seq } = event
    const pane = this.pane(paneId)
    if (!pane.deleted) mirror.feed(paneId, data, true, seq)
    if (seq !== undefined) pane.seq = seq
    this.termModeTracker(paneId).feed(data)
    neighbours.network.feedPaneOutput(paneId, data)
    neighbours.browser.feedOutput(paneId, data)
    const reached = watchers.send(paneId, 'pty:data', event)
    if (!reached && seq !== undefined) this.acknowledge(paneId, seq)
    watchers.pingActivity(paneId)
  }

  private exit(event: PtyExitEvent) {
    const { pages, watchers, neighbours } = this.deps
    const { paneId } = event
    if (neighbours.app.quitting()) return
    neighbours.copies.paneExited(paneId)
    const slept = neighbours.sleeper.staysAsleep(paneId)
    this.live.delete(paneId)
    watchers.paneEnded(paneId)
    if (slept) {
      neighbours.harness.paneSlept(paneId)
      return
    }
    neighbours.limits.forget(paneId)
    neighbours.harness.paneEnded(paneId, event.interrupted ? 'interrupted' : 'exited')
    neighbours.turns.forget(paneId)
    neighbours.network.forgetPane(paneId)
    neighbours.browser.forgetOutput(paneId)
    pages.broadcast('pty:exit', event)
  }
}
