import type { Events } from '#shared/base'
import { isTypedByHuman, STOP_KEYS } from '#shared/programs/terminals'
import type { PtyBackend } from './backend.ts'
import type { TerminalEvents } from './events.ts'

interface Turn {
  /** who types there now */
  holders: number
  /** what comes after them, in order */
  readonly next: (() => void)[]
}

/** Brings what is typed into panes to their programs, as soon as these can take it. */
export class PaneInput {
  /** by pane, from the wish for a program to its start */
  private readonly early = new Map<string, string[]>()
  /** by pane, while the application types a text there that must stay whole */
  private readonly turns = new Map<string, Turn>()

  constructor(
    private readonly backend: () => PtyBackend,
    events: Events<TerminalEvents>,
  ) {
    events.on('launching', (paneId) => {
      // A launch that follows one that was called off takes over what was typed for it.
      if (!this.early.has(paneId)) this.early.set(paneId, [])
    })
    events.on('spawned', ({ options }) => {
      const typed = this.early.get(options.paneId)
      this.early.delete(options.paneId)
      for (const data of typed ?? []) backend().write(options.paneId, data)
    })
    for (const end of ['released', 'removed'] as const) events.on(end, (paneId) => this.early.delete(paneId))
  }

  /** The pane's program is wanted, and has not been started yet. */
  isEarly(paneId: string): boolean {
    return this.early.has(paneId)
  }

  write(paneId: string, data: string | Buffer): void {
    const early = this.early.get(paneId)
    if (!early || this.backend().has(paneId)) this.backend().write(paneId, data)
    // A new program has not asked for what the terminal reports.
    else if (typeof data === 'string' && isTypedByHuman(data)) early.push(data)
  }

  /**
   * Lets the keys of the human wait until the answered function is called. `isAsked`: a question has taken the place of the
   * input line for which he typed them, and must not take them for its answer.
   */
  hold(paneId: string): (isAsked?: boolean) => void {
    const turn = this.turns.get(paneId) ?? { holders: 0, next: [] }
    this.turns.set(paneId, turn)
    turn.holders++
    let isOver = false
    return (isAsked = false) => {
      if (!isOver && isAsked) turn.next.length = 0
      if (!isOver && --turn.holders === 0) this.release(paneId, turn)
      isOver = true
    }
  }

  /** Does with the human's keys what `take` does, once it is his turn. Who wants to stop the program doesn't wait. */
  inTurn(paneId: string, data: string, take: () => void): void {
    const turn = this.turns.get(paneId)
    if (turn) turn.next.push(take)
    else take()
    if (turn && STOP_KEYS.includes(data)) this.release(paneId, turn)
  }

  private release(paneId: string, turn: Turn) {
    if (this.turns.get(paneId) === turn) this.turns.delete(paneId)
    for (const take of turn.next.splice(0)) take()
  }
}
