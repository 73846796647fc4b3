import { type PtyDataEvent, type PtySnapshot, untagSnapshot } from '#shared/programs/terminals'
import { HIDDEN_OUTPUT_MAX } from './constants.ts'
import type { PaneCore } from './core.ts'
import { HiddenOutput } from './hidden-output.ts'
import { overlapLength } from './overlap.ts'

/** Output so soon after a key is the program's echo of it. */
const ECHO_MS = 260
const ECHO_CLEANUP_MS = 70

/** From the main process's batches to the widget, with an acknowledgement for all that was parsed. */
export interface Output {
  handleData(event: PtyDataEvent): void
  /** Its program has ended: what it printed so far comes with the pane's history. */
  dropPrinted(): void
  /** Ends the replay with what the pane showed before, followed by the output that came meanwhile. */
  flushQueue(initial: string): void
  restoreSnapshot(snapshot: PtySnapshot): void
  /** Writes what a hidden pane kept. */
  flushHidden(): void
  /** Writes a line of the pane's own, after all output before it. */
  say(text: string): void
  setShown(shown: boolean): void
  scheduleGhostCleanup(delay: number): void
}

export function createOutput(core: PaneCore, feedDocs: (output: string) => void): Output {
  const { paneId, state, widget, starting } = core
  const { term, viewport } = widget
  const hidden = new HiddenOutput(HIDDEN_OUTPUT_MAX)
  let queue: Pick<PtyDataEvent, 'data' | 'seq'>[] = []
  let lastSeq = 0
  let pendingAck = 0
  let ghostTimer: ReturnType<typeof setTimeout> | undefined
  core.onEnd(() => clearTimeout(ghostTimer))

  const sendAck = (): void => {
    const seq = pendingAck
    pendingAck = 0
    yelto.ptyAck(paneId, seq)
  }
  /** Numbers are cumulative: one message for each turn of the event loop covers all its batches. */
  const ackSeq = (seq: number): void => {
    if (pendingAck === 0) queueMicrotask(sendAck)
    pendingAck = Math.max(pendingAck, seq)
  }

  const endReplay = (): void => {
    state.replaying = false
    if (lastSeq > 0) yelto.ptyAck(paneId, lastSeq)
    core.process.replayEnded()
  }

  /** Canvas renderers can leave stray glyphs behind while a program echoes keys. */
  const scheduleGhostCleanup = (delay: number): void => {
    if (!core.renderer.leavesGhosts()) return
    clearTimeout(ghostTimer)
    ghostTimer = setTimeout(() => term.refresh(0, term.rows - 1), delay)
  }

  const noteOutput = (data: string, fromProcess: boolean): void => {
    feedDocs(data)
    if (!starting.active) return
    starting.traceMark('firstData')
    starting.noteStartingOutput(data, fromProcess)
  }

  const flushHidden = (): void => {
    if (hidden.pending) viewport.write(hidden.take())
  }

  return {
    handleData({ data, seq }) {
      if (seq !== undefined) {
        lastSeq = seq
        state.liveFrame = true
      }
      if (state.replaying) {
        queue.push({ data, seq })
        return
      }
      if (seq !== undefined) core.sleep.noteProgram()
      let text = data
      if (!state.shown) {
        if (hidden.push(data)) {
          if (seq !== undefined) ackSeq(seq)
          noteOutput(data, seq !== undefined)
          return
        }
        text = hidden.take()
      }
      if (seq === undefined) viewport.write(text)
      else if (text) viewport.write(text, () => ackSeq(seq))
      else ackSeq(seq)
      noteOutput(data, seq !== undefined)
      if (performance.now() - state.lastInputAt < ECHO_MS) scheduleGhostCleanup(ECHO_CLEANUP_MS)
    },

    dropPrinted() {
      queue = queue.filter(({ seq }) => seq === undefined)
    },

    flushQueue(initial) {
      const batches = queue
      queue = []
      const live = batches.map(({ data }) => data).join('')
      const tail = live.slice(overlapLength(initial, live))
      if (initial || tail) viewport.write(initial + tail)
      if (!initial) for (const { data, seq } of batches) starting.noteStartingOutput(data, seq !== undefined)
      else if (tail) starting.noteStartingOutput(tail, true)
      endReplay()
    },

    restoreSnapshot(snapshot) {
      const { cols, rows } = snapshot
      const tail = queue
        .filter(({ seq }) => seq === undefined || seq > snapshot.seq)
        .map(({ data }) => data)
        .join('')
      queue = []
      // A fit that waits already would have the program draw for a new size while the widget still has the old one.
      state.restoring = true
      core.fitting.resizeOnceParsed({ cols, rows })
      viewport.write(untagSnapshot(snapshot.data).body + tail, () => {
        state.restoring = false
        state.cols = cols
        state.rows = rows
        core.fitting.doFit()
      })
      if (tail) starting.noteStartingOutput(tail, true)
      endReplay()
    },

    flushHidden,

    say(text) {
      flushHidden()
      term.write(text)
    },

    setShown(shown) {
      if (shown === state.shown) return
      state.shown = shown
      core.renderer.setVisible(shown)
      if (shown) flushHidden()
    },

    scheduleGhostCleanup,
  }
}
