import type { Events } from '#shared/base'
import type { TerminalEvents } from './events.ts'

/**
 * For so long the view of a removed pane may still ask for something, and the hooks of its program still report. On a
 * busy machine both take seconds.
 */
const LATE_MS = 60_000

export interface RemovedPanesDeps {
  events: Events<TerminalEvents>
  /** The pane has a process. */
  isAlive(paneId: string): boolean
}

/** Knows the panes that were removed a moment ago, and tells all who keep something by a pane's id when it can go. */
export class RemovedPanes {
  private readonly panes = new Set<string>()

  constructor(private readonly deps: RemovedPanesDeps) {
    deps.events.on('removed', (paneId) => {
      if (this.panes.has(paneId)) return
      this.panes.add(paneId)
      this.planEnd(paneId)
    })
  }

  has(paneId: string): boolean {
    return this.panes.has(paneId)
  }

  private planEnd(paneId: string) {
    setTimeout(() => {
      if (this.deps.isAlive(paneId)) return this.planEnd(paneId)
      this.panes.delete(paneId)
      this.deps.events.emit('gone', paneId)
    }, LATE_MS).unref()
  }
}
