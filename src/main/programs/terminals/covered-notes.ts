import type { Events } from '#shared/base'
import type { TerminalEvents } from './events.ts'

/** A note that has stood there for so long was read before a program took the screen. */
const READ_MS = 60_000
/** Why a program is ended is told right before. */
const LAST_WORDS_MS = 10_000

interface Note {
  text: string
  at: number
}

export interface CoveredNotesDeps {
  events: Events<TerminalEvents>
  /** The pane's program has the whole screen, as agents do. */
  isFullScreen(paneId: string): boolean
  /** It leaves the older output there and draws below. A line in between would spoil its input box, also for us who read it. */
  drawsBelow(paneId: string): boolean
  changed(paneId: string, notes: readonly string[]): void
  /** Tells it again in a pane whose program has ended. */
  repeat(paneId: string, text: string): void
}

const since = (notes: readonly Note[], ms: number) => notes.filter(({ at }) => performance.now() - at < ms)

/** Keeps the application's notes in panes whose programs cover them, until the user has read them or the program ends. */
export class CoveredNotes {
  /** in sight so far */
  private readonly shown = new Map<string, readonly Note[]>()
  private readonly covered = new Map<string, readonly Note[]>()
  /** What the user has read there: each launch of the program tells it again. */
  private readonly read = new Map<string, Set<string>>()

  constructor(private readonly deps: CoveredNotesDeps) {
    const { events, isFullScreen, repeat } = deps
    events.on('output', (paneId) => {
      const shown = this.shown.get(paneId)
      if (!shown || !isFullScreen(paneId)) return
      this.shown.delete(paneId)
      const read = this.read.get(paneId)
      this.cover(
        paneId,
        since(shown, READ_MS).filter(({ text }) => !read?.has(text)),
      )
    })
    events.on('exited', ({ paneId }) => {
      const last = since(this.covered.get(paneId) ?? [], LAST_WORDS_MS)
      this.forget(paneId)
      for (const { text } of last) {
        // Why it is ended now is news each time.
        this.read.get(paneId)?.delete(text)
        repeat(paneId, text)
      }
    })
    events.on('gone', (paneId) => {
      this.forget(paneId)
      this.read.delete(paneId)
    })
  }

  of(paneId: string): readonly string[] {
    return (this.covered.get(paneId) ?? []).map(({ text }) => text)
  }

  /** False when the pane has no place for the note now: it is kept here. */
  mayShow(paneId: string, text: string): boolean {
    const note = { text, at: performance.now() }
    const isCovered = this.deps.isFullScreen(paneId) || this.deps.drawsBelow(paneId)
    if (isCovered) this.cover(paneId, [note])
    else {
      const others = since(this.shown.get(paneId) ?? [], READ_MS).filter((other) => other.text !== text)
      this.shown.set(paneId, [...others, note])
    }
    return !isCovered
  }

  /** The user has read them. */
  noteRead(paneId: string): void {
    this.read.set(paneId, new Set([...(this.read.get(paneId) ?? []), ...this.of(paneId)]))
    this.forget(paneId)
  }

  private forget(paneId: string) {
    this.shown.delete(paneId)
    if (this.covered.delete(paneId)) this.deps.changed(paneId, [])
  }

  private cover(paneId: string, notes: readonly Note[]) {
    if (notes.length === 0) return
    const others = (this.covered.get(paneId) ?? []).filter(({ text }) => !notes.some((note) => note.text === text))
    this.covered.set(paneId, [...others, ...notes])
    this.deps.changed(paneId, this.of(paneId))
  }
}
