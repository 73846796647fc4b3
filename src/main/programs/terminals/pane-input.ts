import { pause, systemClock } from '#main/base/timing'
import type { Events } from '#shared/base'
import { clicks, isTypedByHuman, STOP_KEYS } from '#shared/programs/terminals'
import type { PtyBackend } from './backend.ts'
import type { TerminalEvents } from './events.ts'

const ENTER = '\r'
/** Read together with other keys, an Enter only ends a line of what an agent program is to send, or sends the next keys too. */
const ENTER_APART_MS = 450

/** An arrow, Home or End without a modifier, as keyboards send it to most programs. */
const CURSOR_KEY = /\x1b\[([A-DFH])/g

interface Turn {
  /** what comes after the application's text, in order */
  readonly next: { data: string; take(): void }[]
  /** A question has taken the place of the input line for which the human typed that, and must not take it for its answer. */
  isAsked(): boolean
}

/** Brings what is typed into panes to their programs, as soon as these can take it. */
export class PaneInput {
  /** by pane, from the wish for a program to its start */
  private readonly early = new Map<string, string[]>()
  /** by pane, while the application types a text there that must stay whole */
  private readonly turns = new Map<string, Turn>()

  /** What the human's keys mean to the pane's program, and are heard as. It gets them as they are. */
  meaningOf = (_paneId: string, keys: string): string => keys

  constructor(
    private readonly backend: () => PtyBackend,
    private readonly events: Events<TerminalEvents>,
    /** The pane's program has asked for the other form of the cursor keys. */
    private readonly wantsAppCursor: (paneId: string) => boolean,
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
    if (typeof data === 'string' && (isTypedByHuman(data) || clicks(data))) this.events.emit('pressed', paneId)
    const early = this.early.get(paneId)
    if (!early || this.backend().has(paneId)) this.backend().write(paneId, this.inForm(paneId, data))
    // A new program has not asked for what the terminal reports.
    else if (typeof data === 'string' && isTypedByHuman(data)) early.push(data)
  }

  /**
   * The prompt of Python 3.13 passes over arrows in the usual form, and dialogs like menuconfig take them for Esc. Who presses
   * them for the user doesn't know what the program has asked for.
   */
  private inForm(paneId: string, data: string | Buffer): string | Buffer {
    if (typeof data !== 'string' || !data.includes('\x1b[') || !this.wantsAppCursor(paneId)) return data
    return data.replace(CURSOR_KEY, '\x1bO$1')
  }

  /**
   * Lets the keys of the human wait until the answered function is called, which resolves when the program has them. When he
   * `isAsked` something by then, they are dropped.
   */
  hold(paneId: string, isAsked: () => boolean): () => Promise<void> {
    const turn: Turn = { next: [], isAsked }
    this.turns.set(paneId, turn)
    let released: Promise<void> | undefined
    return () => {
      released ??= this.release(paneId, turn)
      return released
    }
  }

  /** Does with the human's keys what `take` does, once it is his turn. Who wants to stop the program doesn't wait. */
  inTurn(paneId: string, data: string, take: () => void): void {
    const turn = this.turns.get(paneId)
    const stops = STOP_KEYS.includes(data)
    if (stops && turn?.isAsked()) turn.next.length = 0
    if (turn) turn.next.push({ data, take })
    else take()
    if (!turn || !stops) return
    this.turns.delete(paneId)
    for (const key of turn.next.splice(0)) key.take()
  }

  private async release(paneId: string, turn: Turn): Promise<void> {
    if (turn.isAsked()) turn.next.length = 0
    for (let key = turn.next.shift(); key; key = turn.next.shift()) {
      key.take()
      if (!turn.next[0] || ![key.data, turn.next[0].data].includes(ENTER)) continue
      await pause(systemClock, ENTER_APART_MS)
      if (turn.isAsked()) turn.next.length = 0
    }
    if (this.turns.get(paneId) === turn) this.turns.delete(paneId)
  }
}
