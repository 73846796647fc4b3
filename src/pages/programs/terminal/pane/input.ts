import { codexPlaceholder, findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import { regionText } from '#shared/programs/input-box'
import { isTypedByHuman } from '#shared/programs/terminals'
import type { PaneCore } from './core.ts'
import { isBinaryReport, isMouseReport, isTerminalReport } from './terminal-data.ts'
import { TypingOrder } from './typing-order.ts'

/** Enough to recognise the echo of typed keys in the widget's text field. */
const RECENT_CHARS = 512
const KEY_CLEANUP_MS = 110
const STATS_EVERY_MS = 3000

/** From the widget's keys, pastes and reports to the process. */
export interface Input {
  /** The only way to the process. */
  sendInput(data: string): void
  onTypedData(data: string): void
  /** Whether the Enter that the widget may bring next comes from Ctrl+Enter. */
  noteCtrlEnter(isNext: boolean): void
  /** A paste takes its place here before its text is known. */
  readonly order: TypingOrder
  /** A text that the pane types in place of a key that it took from the widget. */
  typeKey(text: string, options?: { counts?: boolean }): void
  /** Editing keys were sent; the program will redraw its box. */
  noteEdit(): void
  /** Counts all input but the widget's own reports. */
  readonly revision: number
  /** Whether this text was typed a moment ago, or since that time: a busy page may need long for one event. */
  isEcho(text: string, since: number): boolean
}

export function createInput(core: PaneCore, onSpaces: (count: number) => void): Input {
  const { paneId, page, state, widget } = core
  const { term } = widget
  const order = new TypingOrder()
  let isCtrlEnter = false
  let revision = 0
  let recent = ''
  let recentAt = Number.NEGATIVE_INFINITY
  let chars = 0
  let enters = 0
  /** Runs only while there is something to report: the timers of twenty idle panes would keep the page awake. */
  let statsTimer: ReturnType<typeof setTimeout> | undefined

  const sendInput = (data: string, withCtrl = false): void => {
    if (!isTerminalReport(data)) {
      revision++
      core.inputBox.noteInput(data)
    }
    // Told in its place among the other keys, and not asked for: they would have to wait for the answer.
    if (withCtrl) yelto.paneCtrlEnter(paneId)
    else if (isBinaryReport(data)) yelto.ptyInput(paneId, data, true)
    else yelto.ptyInput(paneId, data)
  }

  const remember = (data: string): void => {
    recent = (recent + data).slice(-RECENT_CHARS)
    recentAt = performance.now()
  }

  const count = (data: string): void => {
    if (data.startsWith('\x1b')) return
    enters += data.replace(/[^\r\n]+/g, '').length
    chars += data.replace(/[\x00-\x1f\x7f]+/g, '').length
    statsTimer ??= setTimeout(reportTyped, STATS_EVERY_MS)
  }

  const reportTyped = (): void => {
    clearTimeout(statsTimer)
    statsTimer = undefined
    if (chars > 0 || enters > 0) {
      yelto.statsRecord('typed', { chars, enters, agent: page.pane().agent, ts: Date.now() })
    }
    chars = 0
    enters = 0
  }
  core.onEnd(reportTyped)

  /** A new Codex pane is called after its first prompt, read while it still stands in the box. */
  const nameCodexPane = (): void => {
    if (page.pane().agent !== 'codex' || page.settings().autoNameTerminal === false) return
    const place = findPane(useStore.getState().workspaces, paneId)
    if (!place || place.pane.titleLocked || !codexPlaceholder(place.pane.title, place.workspace.name)) return
    const region = core.inputBox.region()
    if (!region || region.cursorIdx <= 0) return
    const prompt = regionText(region, core.inputBox.gridView(), 0, region.total).trim()
    if (prompt && !prompt.startsWith('/')) useStore.getState().autoTitlePane(place.workspace.id, paneId, prompt)
  }

  const noteEdit = (): void => {
    state.lastInputAt = performance.now()
    core.output.scheduleGhostCleanup(KEY_CLEANUP_MS)
  }

  /** The widget draws all rows anew even when there is nowhere to scroll. */
  const showPrompt = (): void => {
    const { viewportY, baseY } = term.buffer.active
    if (viewportY < baseY) term.scrollToBottom()
  }

  const onTypedData = (data: string): void => {
    // The terminal answers its program at once, whatever the human is about to paste.
    if (isTerminalReport(data)) {
      take(data)
      return
    }
    // At once: the text field may bring the same text while this still waits for its turn.
    remember(data)
    const withCtrl = isCtrlEnter && data === '\r'
    order.add(() => take(data, withCtrl))
  }

  const take = (data: string, withCtrl = false): void => {
    const isReport = isTerminalReport(data)
    if (isTypedByHuman(data)) core.sleep.noteTyping()
    if (core.sleep.takesInput && !core.sleep.letsThrough(data)) {
      if (isReport || isMouseReport(data) || /^\x1b[\]P]/.test(data)) {
        if (core.sleep.waking) sendInput(data)
        return
      }
      core.sleep.takeSleepInput(data)
      return
    }
    if (data === '\r') nameCodexPane()
    sendInput(data, withCtrl)
    if (isReport) return
    useStore.getState().markPaneUsed(paneId)
    showPrompt()
    if (data.length <= 4) onSpaces(data.split(' ').length - 1)
    count(data)
    noteEdit()
  }

  return {
    sendInput,
    onTypedData,
    noteCtrlEnter(isNext) {
      isCtrlEnter = isNext
    },
    order,
    typeKey(text, { counts = false } = {}) {
      if (counts) remember(text)
      order.add(() => {
        core.sleep.noteTyping()
        if (core.sleep.takesInput) {
          take(text)
          return
        }
        sendInput(text)
        showPrompt()
        state.lastInputAt = performance.now()
        if (counts) count(text)
      })
    },
    noteEdit,
    get revision() {
      return revision
    },
    isEcho: (text, since) => (recentAt >= since || performance.now() - recentAt < 150) && recent.endsWith(text),
  }
}
