import type { SizeMark } from '#daemon/terminals'
import { createEvents } from '#shared/base'
import { gridOf, typedLines } from '#shared/programs/input-box'
import {
  changeHistoryDepth,
  RESTORED_SEPARATOR,
  resizeForFullRepaint,
  resizeTerminal,
  tagSnapshotSize,
  untagSnapshot,
} from '#shared/programs/terminals'
import { type AdoptedOutput, outputSinceSave } from './adopted-output.ts'
import {
  createEmulator,
  DEFAULT_SIZE,
  type Emulator,
  fingerprint,
  lastLines,
  rowsToCursor,
  screenRows,
  undimmedRows,
} from './emulator.ts'
import { dim } from './notes.ts'
import { ParseQueue, ParseTurns } from './parse-queue.ts'
import { type SizedOutput, splitBySize } from './sized-output.ts'

const DEFAULT_SCROLLBACK = 5000
const MIN_SCROLLBACK = 200
/** Holds also when the user asks for no limit: deeper histories would take the memory of many panes. */
const MIRROR_MAX_SCROLLBACK = 50_000
/** Serialising stops the main process: what a periodic save or a reattaching window gets is bounded. */
const PERIODIC_SCROLLBACK = 10_000
const REATTACH_SCROLLBACK = 10_000
const SCREEN_SCAN_MS = 1000
/** For a program whose status is read from its screen. */
const OFTEN_SCAN_MS = 250
/** A pane that takes 50 ms to serialise is skipped by periodic saves for 15 s. */
const PERIODIC_COST_FACTOR = 300
/** Blank rows between the old screen and the new process's. */
const FRESH_MARGIN = 4

export interface MirrorEvents {
  /** The visible rows, at most once in a scan's interval. `live`: the running process drew on them since the last time. */
  screen: [paneId: string, rows: string[], live: boolean]
  /** The pane's program set the window title. */
  title: [paneId: string, title: string]
  /** The pane's screen is gone, or begins again from its saved history. */
  dropped: [paneId: string]
}

/** A pane's history for the disk. */
export interface SavedHistory {
  text: string
  /** the last batch of the running program that it holds */
  seq: number
}

export interface MirrorSnapshot {
  data: string
  cols: number
  rows: number
  mark: number
}

interface ResizeTarget {
  cols: number
  rows: number
  fullRepaint: boolean
}

interface MirrorEntry extends Emulator {
  queue: ParseQueue
  /** the last batch of the running program that is parsed */
  seq: number
  /** fed since the pane's last periodic save */
  dirty: boolean
  /** in the time of `performance.now()`, like `pacedUntil`: the system's clock may be set back by hours */
  scanAt: number
  scanTimer?: NodeJS.Timeout
  /** parsed output that no scan has read yet */
  scanPending: boolean
  /** some of it came from the running process */
  scanLive: boolean
  /** how many processes have ended in the pane */
  ended: number
  /** fingerprint of what was last serialised for the disk */
  savedPrint: string
  /** that text left out old lines, which a full save must bring */
  savedCut: boolean
  /** whose text stands here; until then there is a size at most, and notes of the application */
  content?: 'history' | 'output'
  /** the resize that waits behind the output and may still be changed */
  resizeQueued?: ResizeTarget
  /** the running process has drawn on the screen */
  liveFrame: boolean
  /** periodic saves skip the pane until then */
  pacedUntil: number
}

/**
 * One headless terminal per pane, fed with exactly what its windows draw: the source of snapshots for windows
 * that open a running pane, of the history on disk, and of everything that is read from the screens of agents.
 */
export class ScrollbackMirror {
  private readonly panes = new Map<string, MirrorEntry>()
  private readonly scannedOften = new Set<string>()
  private readonly turns = new ParseTurns()
  private scrollback = DEFAULT_SCROLLBACK
  private readonly events = createEvents<MirrorEvents>('mirror')
  readonly on = this.events.on

  /** The history depth from the settings; 0 asks for no limit. */
  setScrollback(lines: number): void {
    const depth =
      Number.isFinite(lines) && lines > 0
        ? Math.min(Math.max(Math.floor(lines), MIN_SCROLLBACK), MIRROR_MAX_SCROLLBACK)
        : MIRROR_MAX_SCROLLBACK
    if (depth === this.scrollback) return
    this.scrollback = depth
    for (const { term } of this.panes.values()) changeHistoryDepth(term, depth)
  }

  /** Announces the pane's screen more often, and also when output that is not live has changed it. */
  scanOften(paneId: string, on: boolean): void {
    if (on) this.scannedOften.add(paneId)
    else this.scannedOften.delete(paneId)
  }

  /** The pane's history stands here, or what its program has printed. */
  hasBegun(paneId: string): boolean {
    return this.panes.get(paneId)?.content !== undefined
  }

  all(): string[] {
    return [...this.panes.keys()]
  }

  /** Characters that wait to be parsed. */
  backlog(paneId: string): number {
    return this.panes.get(paneId)?.queue.waiting ?? 0
  }

  /** Runs the action once everything fed so far is parsed; at once for a pane without a mirror. */
  afterParsed(paneId: string, action: () => void): void {
    const entry = this.panes.get(paneId)
    if (entry) entry.queue.afterAll(action)
    else action()
  }

  /** Output of the pane's process up to its batch `seq`, or (not live) history and texts of the application. */
  feed(paneId: string, data: string, live = true, seq?: number): void {
    if (!data) return
    const entry = this.entry(paneId)
    if (live) {
      entry.content = 'output'
      entry.liveFrame = true
    }
    const { ended } = entry
    entry.resizeQueued = undefined
    entry.dirty = true
    entry.queue.push(data, () => {
      entry.seq = seq ?? entry.seq
      this.planScan(paneId, entry, live && entry.ended === ended)
    })
  }

  feedSized(paneId: string, pieces: readonly SizedOutput[]): void {
    for (const { data, cols = 0, rows = 0 } of pieces) {
      this.resize(paneId, cols, rows)
      this.feed(paneId, data, false)
    }
  }

  feedMarked(paneId: string, buffer: string, marks: readonly SizeMark[]): void {
    this.feedSized(paneId, splitBySize(buffer, marks))
  }

  /** Starts the mirror of a session that runs already, behind the pane's saved history. */
  adopt(paneId: string, history: string, output: AdoptedOutput, modes: string): void {
    const continued = output.savedTo !== undefined
    this.reset(paneId, history && (continued ? history : endedHistory(history)))
    const restored = this.panes.get(paneId)
    // The program found an empty screen when it started.
    if (restored && !continued) restored.queue.afterAll(() => restored.parse(clearUsedRows(restored)))
    const { buffer, sizes } = history && continued ? outputSinceSave(output, modes) : output
    this.feedMarked(paneId, buffer, sizes)
    const entry = this.panes.get(paneId)
    if (entry) entry.content = 'output'
  }

  /**
   * Output that is not parsed yet was written for the old width, so a resize waits behind it; resizes with no
   * output between them become one.
   */
  resize(paneId: string, cols: number, rows: number, fullRepaint = false): void {
    if (!(cols >= 2 && rows >= 2)) return
    const entry = this.entry(paneId, { cols, rows })
    if (entry.resizeQueued) {
      Object.assign(entry.resizeQueued, { cols, rows, fullRepaint })
      return
    }
    const target: ResizeTarget = { cols, rows, fullRepaint }
    entry.resizeQueued = target
    entry.queue.afterAll(() => {
      if (entry.resizeQueued === target) entry.resizeQueued = undefined
      const { term } = entry
      if (!this.holds(paneId, entry) || (term.cols === target.cols && term.rows === target.rows)) return
      try {
        if (target.fullRepaint && entry.liveFrame) resizeForFullRepaint(term, target.cols, target.rows)
        else resizeTerminal(term, target.cols, target.rows)
      } catch (error) {
        console.error(`[mirror] размер панели ${paneId} не изменён:`, error)
      }
    })
  }

  /** The pane's process has ended: what it drew last would be taken for the state of the next one. */
  noteEnd(paneId: string): void {
    const entry = this.panes.get(paneId)
    if (!entry) return
    entry.ended += 1
    entry.scanLive = false
  }

  /** A new process is about to start in the pane. */
  noteSpawn(paneId: string): void {
    const entry = this.panes.get(paneId)
    if (!entry) return
    entry.liveFrame = false
    entry.queue.afterAll(() => {
      entry.seq = 0
    })
  }

  /** Starts the pane's mirror again from its saved history, or ends it when there is none. */
  reset(paneId: string, restored: string): void {
    this.drop(paneId)
    if (!restored) return
    const { size, body } = untagSnapshot(restored)
    this.entry(paneId, size).content = 'history'
    this.feed(paneId, body, false)
  }

  /**
   * Moves what the screen shows into the history, for a new process that takes the screen for empty. Answers the
   * sequence that did it, for the windows.
   */
  async freshScreen(paneId: string, longestWaitMs = 0): Promise<string> {
    const entry = this.panes.get(paneId)
    if (!entry) return ''
    const caughtUp = await this.caughtUp(entry, longestWaitMs)
    if (!this.holds(paneId, entry)) return ''
    const sequence = caughtUp ? clearUsedRows(entry) : pushScreen(entry.resizeQueued?.rows ?? entry.term.rows)
    this.feed(paneId, sequence, false)
    return sequence
  }

  /**
   * Makes the picture of a full-screen program a part of the history, so that it outlives the program. Only the program
   * could scroll it, so the `answer` that it shows a part of comes whole above it. Answers the sequence that did it, for the
   * windows.
   */
  keepFullScreen(paneId: string, answer = ''): string {
    const entry = this.panes.get(paneId)
    if (entry?.term.buffer.active.type !== 'alternate') return ''
    const screen = this.tagged(paneId, entry, { scrollback: 0, excludeAltBuffer: false }) ?? ''
    const [, picture = ''] = screen.split(FULL_SCREEN)
    const above = showsWhole(entry, answer) ? '' : wholeAnswer(answer) + pushScreen(entry.term.rows)
    // What is written next comes below the picture.
    const sequence = `${clearUsedRows(entry)}${above}${picture}\x1b[9999;1H`
    this.feed(paneId, sequence, false)
    return sequence
  }

  /** The visible rows; none while the pane has no screen. */
  rows(paneId: string): string[] | undefined {
    const entry = this.panes.get(paneId)
    return entry && screenRows(entry.term)
  }

  /** The visible rows as one text. */
  screen(paneId: string): string {
    return this.rows(paneId)?.join('\n') ?? ''
  }

  /** The end of the history and the screen, without blank lines below; none while the pane has no screen. */
  lastLines(paneId: string, count: number): string[] {
    const entry = this.panes.get(paneId)
    return entry ? lastLines(entry.term, count) : []
  }

  /** The visible rows without their dim text. */
  undimmed(paneId: string): string[] {
    const entry = this.panes.get(paneId)
    return entry ? undimmedRows(entry.term) : []
  }

  rowsToCursor(paneId: string): string[] {
    const entry = this.panes.get(paneId)
    return entry ? rowsToCursor(entry.term) : []
  }

  /** What stands in the input box of the pane's agent program. */
  typedLines(paneId: string, agent: string): string {
    const entry = this.panes.get(paneId)
    return entry ? typedLines(gridOf(entry.term, agent)) : ''
  }

  /** The pane's whole history for the disk. */
  async serialize(paneId: string): Promise<SavedHistory | undefined> {
    const entry = this.panes.get(paneId)
    if (!entry) return
    return this.onceParsed(entry, () =>
      this.hasNews(paneId, entry) ? this.serializeNow(paneId, entry, false) : undefined,
    )
  }

  /** As `serialize`, only when the history differs from what was saved last; `paced` for periodic saves. */
  async serializeIfChanged(paneId: string, paced = false): Promise<SavedHistory | undefined> {
    const entry = this.panes.get(paneId)
    if (!entry) return
    if (paced && performance.now() < entry.pacedUntil) {
      entry.dirty = true
      return
    }
    return this.onceParsed(entry, () => {
      if (!this.hasNews(paneId, entry)) return
      const saved = entry.savedPrint === fingerprint(entry.term) && (paced || !entry.savedCut)
      if (saved) return
      const start = performance.now()
      const history = this.serializeNow(paneId, entry, paced)
      const end = performance.now()
      if (paced) entry.pacedUntil = end + (end - start) * PERIODIC_COST_FACTOR
      return history
    })
  }

  /** The text that was serialised last never reached the disk: the next save brings it again. */
  saveFailed(paneId: string): void {
    const entry = this.panes.get(paneId)
    if (!entry) return
    entry.savedPrint = ''
    entry.dirty = true
  }

  /** For a window that opens the running pane. Holds all output fed before the call and none fed after it. */
  async snapshot(paneId: string, mark: () => number): Promise<MirrorSnapshot | undefined> {
    const entry = this.panes.get(paneId)
    if (!entry) return
    const marked = mark()
    return this.onceParsed(entry, () => {
      if (!this.holds(paneId, entry)) return
      this.scan(paneId, entry)
      const data = this.tagged(paneId, entry, { scrollback: REATTACH_SCROLLBACK, excludeAltBuffer: false })
      const { cols, rows } = entry.term
      return data === undefined ? undefined : { data: data + entry.scrollMargins(), cols, rows, mark: marked }
    })
  }

  /** The panes with output since the last call. */
  takeDirty(): string[] {
    const dirty: string[] = []
    for (const [paneId, entry] of this.panes) {
      if (entry.dirty) dirty.push(paneId)
      entry.dirty = false
    }
    return dirty
  }

  drop(paneId: string): void {
    const entry = this.panes.get(paneId)
    if (!entry) return
    this.panes.delete(paneId)
    clearTimeout(entry.scanTimer)
    entry.queue.close()
    entry.term.dispose()
    this.events.emit('dropped', paneId)
  }

  private holds(paneId: string, entry: MirrorEntry) {
    return this.panes.get(paneId) === entry
  }

  /**
   * Restored history lies on the disk already, and there without the line that ends it. A size or a note may also come
   * before the history, and must not be saved in its place.
   */
  private hasNews(paneId: string, entry: MirrorEntry) {
    return this.holds(paneId, entry) && entry.content === 'output'
  }

  private entry(paneId: string, size = DEFAULT_SIZE): MirrorEntry {
    const known = this.panes.get(paneId)
    if (known) return known
    const emulator = createEmulator({ ...size, scrollback: this.scrollback })
    const entry: MirrorEntry = {
      ...emulator,
      queue: new ParseQueue(this.turns, emulator.parse),
      seq: 0,
      dirty: false,
      scanAt: Number.NEGATIVE_INFINITY,
      scanPending: false,
      scanLive: false,
      ended: 0,
      savedPrint: '',
      savedCut: false,
      liveFrame: false,
      pacedUntil: 0,
    }
    entry.term.onTitleChange((title) => this.events.emit('title', paneId, title))
    this.panes.set(paneId, entry)
    return entry
  }

  /** Reads the screen with all output before the call and none after it, which may be parsed in the same turn. */
  private onceParsed<T>(entry: MirrorEntry, read: () => T): Promise<T> {
    // An error belongs to whoever asked, not to the queue.
    return new Promise((resolve) => entry.queue.afterAll(() => resolve((async () => read())())))
  }

  /** False when the wait ended first. */
  private caughtUp(entry: MirrorEntry, longestWaitMs = 0): Promise<boolean> {
    return new Promise((resolve) => {
      const timer = longestWaitMs > 0 ? setTimeout(() => resolve(false), longestWaitMs) : undefined
      entry.queue.afterAll(() => {
        clearTimeout(timer)
        resolve(true)
      })
    })
  }

  private serializeNow(paneId: string, entry: MirrorEntry, paced: boolean): SavedHistory | undefined {
    this.scan(paneId, entry)
    const scrollback = paced ? PERIODIC_SCROLLBACK : MIRROR_MAX_SCROLLBACK
    // A full-screen program's screen stays out: restored, it would leave the terminal in it.
    const text = this.tagged(paneId, entry, { scrollback, excludeAltBuffer: true })
    if (text === undefined) return
    entry.savedPrint = fingerprint(entry.term)
    entry.savedCut = entry.term.buffer.normal.baseY > scrollback
    return { text, seq: entry.seq }
  }

  private tagged(paneId: string, entry: MirrorEntry, options: Parameters<Emulator['serialize']>[0]) {
    try {
      return tagSnapshotSize(entry.serialize(options), entry.term.cols, entry.term.rows)
    } catch (error) {
      console.error(`[mirror] экран панели ${paneId} не прочитан:`, error)
    }
  }

  /** The first output after a quiet while is read at once, all that follows by one scan at the end of the interval. */
  private planScan(paneId: string, entry: MirrorEntry, live: boolean) {
    const often = this.scannedOften.has(paneId)
    if (!this.holds(paneId, entry) || !(live || often)) return
    entry.scanPending = true
    entry.scanLive ||= live
    if (entry.scanTimer) return
    const wait = entry.scanAt + (often ? OFTEN_SCAN_MS : SCREEN_SCAN_MS) - performance.now()
    if (wait <= 0) this.scan(paneId, entry)
    else entry.scanTimer = setTimeout(() => this.scan(paneId, entry), wait)
  }

  private scan(paneId: string, entry: MirrorEntry) {
    clearTimeout(entry.scanTimer)
    entry.scanTimer = undefined
    if (!entry.scanPending) return
    const live = entry.scanLive
    entry.scanPending = false
    entry.scanLive = false
    entry.scanAt = performance.now()
    if (entry.content === 'output') this.events.emit('screen', paneId, screenRows(entry.term), live)
  }
}

/** Saved history, followed by a colour reset and the separator line. */
export const endedHistory = (text: string): string => `${text}\x1b[0m${RESTORED_SEPARATOR}`

/** So many tell one end of an answer from all other text on the screen. */
const END_LETTERS = 40
/** All but tabs and line feeds. */
const CONTROLS = /[\x00-\x08\x0b-\x1f\x7f-\x9f]/g

/** Stands before the full-screen program's rows in a serialised screen. */
const FULL_SCREEN = '\x1b[?1049h\x1b[H'

/** From the last row, so that every line feed moves one row into the history; then the cursor goes home. */
const pushScreen = (lineFeeds: number): string => `\x1b[0m\x1b[r\x1b[9999;1H${'\n'.repeat(lineFeeds)}\x1b[H`

const letters = (text: string): string => text.replace(/[^\p{L}\p{N}]/gu, '')

/** Whether the screen has both ends of the answer, or there is none. Programs draw their own signs and line breaks. */
function showsWhole({ term }: MirrorEntry, answer: string): boolean {
  const shown = letters(screenRows(term).join(''))
  const lines = answer.split('\n').map(letters).filter(Boolean)
  const start = lines[0]?.slice(0, END_LETTERS) ?? ''
  const end = lines.at(-1)?.slice(-END_LETTERS) ?? ''
  return shown.includes(start) && shown.includes(end)
}

function wholeAnswer(answer: string): string {
  const text = answer.replace(CONTROLS, '').trim().replaceAll('\n', '\r\n')
  return `${text}\r\n\r\n${dim('─── выше — последний ответ целиком, ниже — экран агента ───')}`
}

function clearUsedRows({ term }: MirrorEntry): string {
  const used = screenRows(term, term.buffer.normal).findLastIndex((row) => row !== '') + 1
  const fullScreen = term.buffer.active.type === 'alternate'
  if (used === 0 && !fullScreen) return ''
  return (fullScreen ? '\x1b[?1049l' : '') + pushScreen(Math.min(term.rows, used + FRESH_MARGIN))
}
