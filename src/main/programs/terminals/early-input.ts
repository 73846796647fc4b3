import type { Events } from '#shared/base'
import { isTypedByHuman } from '#shared/programs/terminals'
import type { PtyBackend } from './backend.ts'
import type { TerminalEvents } from './events.ts'

/** Keeps what is typed into a pane whose program is still on its way, and types it as soon as there is one. */
export class EarlyInput {
  /** by pane, from the wish for a program to its start */
  private readonly held = new Map<string, string[]>()

  constructor(
    private readonly backend: () => PtyBackend,
    events: Events<TerminalEvents>,
  ) {
    events.on('launching', (paneId) => {
      // A launch that follows one that was called off takes over what was typed for it.
      if (!this.held.has(paneId)) this.held.set(paneId, [])
    })
    events.on('spawned', ({ options }) => {
      const typed = this.held.get(options.paneId)
      this.held.delete(options.paneId)
      for (const data of typed ?? []) backend().write(options.paneId, data)
    })
    events.on('released', (paneId) => this.held.delete(paneId))
  }

  write(paneId: string, data: string | Buffer): void {
    const held = this.held.get(paneId)
    if (!held || this.backend().has(paneId)) this.backend().write(paneId, data)
    // A new program has not asked for what the terminal reports.
    else if (typeof data === 'string' && isTypedByHuman(data)) held.push(data)
  }
}
