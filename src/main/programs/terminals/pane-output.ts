import { TermModeTracker } from '#daemon/terminals'
import { type Events, serialQueue } from '#shared/base'
import type { PaneLaunch, ProgramEnd, PtyDataEvent, PtyExitEvent, PtySnapshot } from '#shared/programs/terminals'
import type { PtyBackend } from './backend.ts'
import type { TerminalEvents } from './events.ts'
import type { ScrollbackMirror } from './mirror.ts'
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
  events: Events<TerminalEvents>
  quitting(): boolean
}

/** What is known of a pane's running process. */
interface LivePane {
  /** the last batch that passed here */
  seq: number
  modes?: TermModeTracker
  launch?: PaneLaunch
  /** the pane is gone, and its process is being ended */
  deleted?: boolean
  /** the process is being ended for a while only */
  suspended?: { inPlace: boolean }
  /** the process is being ended by the application */
  killed?: true
}

/** Carries the output of all panes from the back-end to the mirror and to the pages that watch. */
export class PaneOutput {
  private readonly live = new Map<string, LivePane>()
  /** panes whose programs ended for a while only: what others hold for them waits too */
  private readonly suspended = new Set<string>()
  /** by pane: how a program ended that nobody has ended and that was not started again */
  private readonly ends = new Map<string, ProgramEnd>()
  /** by pane, from the saved state: the kinds of programs that may have outlived the last run */
  private readonly savedKinds = new Map<string, string>()
  private readonly snapshots = serialQueue()

  constructor(private readonly deps: PaneOutputDeps) {}

  /** The sink of every back-end. */
  readonly emitPty = (channel: 'pty:data' | 'pty:exit', event: PtyDataEvent | PtyExitEvent): void => {
    if (channel === 'pty:data') this.data(event as PtyDataEvent)
    else this.exit(event as PtyExitEvent)
  }

  termModeTracker(paneId: string): TermModeTracker {
    const pane = this.pane(paneId)
    pane.modes ??= new TermModeTracker()
    return pane.modes
  }

  launchOf(paneId: string): PaneLaunch | undefined {
    return this.live.get(paneId)?.launch
  }

  noteSavedKind(paneId: string, agent: string): void {
    this.savedKinds.set(paneId, agent)
  }

  kindOf(paneId: string): string | undefined {
    return this.launchOf(paneId)?.agent ?? this.savedKinds.get(paneId)
  }

  /** Every pane that this run of the application has started and that has not ended. */
  launches(): [paneId: string, launch: PaneLaunch][] {
    return [...this.live].flatMap(([paneId, { launch }]) => (launch ? [[paneId, launch]] : []))
  }

  /** For a page that was not there yet. */
  endOf(paneId: string): ProgramEnd | undefined {
    return this.ends.get(paneId)
  }

  noteLaunch(paneId: string, launch: PaneLaunch): void {
    this.suspended.delete(paneId)
    this.ends.delete(paneId)
    this.pane(paneId).launch = launch
  }

  noteDeleted(paneId: string): void {
    this.ends.delete(paneId)
    // What its process prints as it ends must not begin a new history.
    if (this.deps.backend().has(paneId)) this.pane(paneId).deleted = true
    else if (this.suspended.delete(paneId)) this.announceEnd({ paneId, exitCode: 0, asked: true })
  }

  noteSuspended(paneId: string, inPlace: boolean): void {
    this.pane(paneId).suspended = { inPlace }
  }

  noteKilled(paneId: string): void {
    this.ends.delete(paneId)
    if (this.deps.backend().has(paneId)) this.pane(paneId).killed = true
  }

  readonly isEnding = (paneId: string): boolean => {
    const { suspended, killed } = this.live.get(paneId) ?? {}
    return suspended !== undefined || killed === true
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

  /** Snapshots are taken one at a time, in the order of the requests; null when the pane has no process. */
  snapshot(paneId: string): Promise<PtySnapshot | null> {
    return this.snapshots.run(() => new Promise(setImmediate).then(() => this.takeSnapshot(paneId)))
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
    const { mirror, watchers, events } = this.deps
    const { paneId, data, seq } = event
    const pane = this.pane(paneId)
    // What a program prints as it is put to sleep would wipe the screen that it leaves.
    if (pane.suspended) return seq === undefined ? undefined : this.acknowledge(paneId, seq)
    if (!pane.deleted) mirror.feed(paneId, data, true, seq)
    if (seq !== undefined) pane.seq = seq
    this.termModeTracker(paneId).feed(data)
    events.emit('output', paneId, data)
    const reached = watchers.send(paneId, 'pty:data', event)
    if (!reached && seq !== undefined) this.acknowledge(paneId, seq)
    watchers.pingActivity(paneId)
  }

  private exit(event: PtyExitEvent) {
    const { mirror, watchers, events, quitting } = this.deps
    const { paneId } = event
    if (quitting()) return
    mirror.noteEnd(paneId)
    const { suspended, deleted, killed } = this.live.get(paneId) ?? {}
    this.live.delete(paneId)
    watchers.paneEnded(paneId)
    // Who restarts the pane, or has come back to it, must hear that its program has ended.
    if (suspended && !deleted && !killed && (suspended.inPlace || !watchers.isWatched(paneId))) {
      this.suspended.add(paneId)
      return events.emit('suspended', paneId)
    }
    this.announceEnd(killed ? { ...event, asked: true } : event)
  }

  private announceEnd(event: PtyExitEvent) {
    const { pages, events } = this.deps
    const { paneId, exitCode, signal } = event
    if (!event.asked) this.ends.set(paneId, { exitCode, signal })
    events.emit('exited', event)
    pages.broadcast('pty:exit', event)
    events.emit('released', paneId)
  }
}
