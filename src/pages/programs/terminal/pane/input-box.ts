import { harnessOf, isForAgent } from '#shared/programs/harness'
import {
  detectInputRegion,
  detectOpencodeComposer,
  eraseSeq,
  type GridView,
  gridOf,
  type InputRegion,
  indexAt,
  regionJoinedText,
  regionStart,
  regionText,
  selectionLength,
  showsCodexMark,
} from '#shared/programs/input-box'
import type { PaneCore } from './core.ts'

/** Behind these keys the next line begins: Enter, and those that leave a line or a program. */
const ENDS_LINE = /[\r\n\x03\x04\x1a]$/
/** The sign that ends a prompt. Pagers and downloads tell by "45%" how far they are. */
const PROMPT_END = /(?:[>$#]|(?<!\d)%)\s*$/

export interface RegionSpan {
  region: InputRegion
  from: number
  to: number
}

/** The agent's or shell's input line as the screen shows it now. */
export interface InputBox {
  gridView(): GridView
  region(): InputRegion | undefined
  /** The pane is an agent's, or the user has started one by hand. */
  runsAgent(): boolean
  /** The whole text, in one line. */
  typedText(): string
  /** A program starts, and will read its first line. */
  expectLine(): void
  /** Before it reaches the program. */
  noteInput(data: string): void
  /** The part of the typed text that is selected, by a selection that begins in its rows. */
  selectionSpan(): RegionSpan | undefined
  /** Keys that erase that part; empty when there is none or it can't be erased. */
  selectionEraseSeq(): string
  spanText(span: RegionSpan): string
  /** The typed text behind a selection that lies wholly inside an agent's box; else empty. */
  selectedText(): string
  /** Selects the whole typed text; false when no input line is on screen. */
  selectInputLine(): boolean
  /** Changes whenever the user types, selects or the box changes. */
  selectionStamp(): string
}

export function createInputBox(core: PaneCore): InputBox {
  const { page, widget } = core
  const { term } = widget
  /** What stood before the cursor at the first key of a shell's line; unknown until one has begun in this view. */
  let prompt: string | undefined
  /** The row of that prompt. */
  let promptRow: ReturnType<typeof term.registerMarker> | undefined
  /** The keys since the last line has ended, until a shell reads them: a pager takes some, others are typed ahead. */
  let unread: string | undefined

  const gridView = (): GridView => {
    const pane = page.pane()
    return { ...gridOf(term, harnessOf(pane) ?? pane.agent), prompt }
  }

  /** The prompts of shells have the mark of Claude Code too, also within tmux; that has rules around it. */
  const isAgents = ({ agent, ruled, rows }: InputRegion): boolean =>
    agent && (ruled || isForAgent(page.pane()) || showsCodexMark(gridView().line(rows[0]?.y ?? -1)?.text))

  const region = (): InputRegion | undefined => {
    const found = detectInputRegion(gridView())
    if (!found || isAgents(found)) return found
    // What looks like a prompt in a full-screen program is part of its picture, and below a prompt a program reads its input.
    const { type, baseY, cursorY } = term.buffer.active
    const isRead = type === 'normal' && found.rows.some(({ y }) => y === baseY + cursorY)
    return isRead ? { ...found, agent: false } : undefined
  }

  const runsAgent = (): boolean =>
    isForAgent(page.pane()) || region()?.agent === true || detectOpencodeComposer(gridView()) !== undefined

  /**
   * The row of the known prompt while its line goes on at the cursor: a menu of the shell may have filled it in by an Enter of
   * its own. A shell that draws the whole prompt anew takes the mark away.
   */
  const rowOfPrompt = ({ line, cursorY }: GridView): number | undefined => {
    if (!prompt) return
    for (let y = cursorY; ; y--) {
      const row = line(y)
      const isMarked = promptRow?.isDisposed !== false || promptRow.line === y
      if (isMarked && row?.text.startsWith(prompt)) return y
      if (!row?.isWrapped) return
    }
  }

  /** Whether somebody reads a line now, behind the prompt that stands before the cursor. */
  const notePrompt = (typed: string): boolean => {
    const grid = gridView()
    const { line, cursorX, cursorY } = grid
    const before = line(cursorY)?.text.slice(0, cursorX) ?? ''
    const shown = before.endsWith(typed) ? before.slice(0, before.length - typed.length) : before
    // Whoever edits a line asks for marked pastes, or shows a prompt mark.
    if (!shown.trim() || !(term.modes.bracketedPasteMode || PROMPT_END.test(shown))) return false
    if (runsAgent()) return true
    const row = rowOfPrompt(grid)
    if (row === undefined) prompt = shown
    promptRow?.dispose()
    promptRow = term.registerMarker((row ?? cursorY) - cursorY)
    return true
  }

  const selectionSpan = (): RegionSpan | undefined => {
    const selected = term.hasSelection() ? term.getSelectionPosition() : undefined
    const found = selected && region()
    const first = found?.rows[0]
    // Who selects output and some of the typed text with it means to copy: no letter may replace it.
    if (!selected || !first || found.total === 0 || selected.start.y < first.y) return
    return {
      region: found,
      from: indexAt(found, selected.start.y, selected.start.x),
      to: indexAt(found, selected.end.y, selected.end.x),
    }
  }

  const spanText = ({ region, from, to }: RegionSpan): string => regionText(region, gridView(), from, to)

  return {
    gridView,
    region,
    runsAgent,
    typedText() {
      const found = region()
      return found && found.total > 0 ? regionJoinedText(found, gridView()) : ''
    },
    expectLine() {
      unread = ''
    },
    noteInput(data) {
      if (unread !== undefined && term.buffer.active.type === 'normal') {
        if (notePrompt(unread)) unread = undefined
        else unread = data === '\x7f' ? unread.slice(0, -1) : unread + data
      }
      if (ENDS_LINE.test(data)) unread = ''
    },
    selectionSpan,
    spanText,
    selectionEraseSeq() {
      const span = selectionSpan()
      return span ? eraseSeq(span.region, span.from, span.to) : ''
    },
    selectedText() {
      const span = selectionSpan()
      const selected = term.getSelectionPosition()
      const last = span?.region.rows.at(-1)
      // The widget itself joins the rows of a shell's line.
      if (!span?.region.agent || !selected || !last || selected.end.y > last.y) return ''
      return spanText(span)
    },
    selectInputLine() {
      const found = region()
      if (!found) return false
      const start = regionStart(found)
      if (start && found.total > 0) {
        term.scrollToBottom()
        term.select(start.x, start.y, selectionLength(found, term.cols))
      } else {
        term.clearSelection()
      }
      return true
    },
    selectionStamp() {
      const { cursorX, cursorY } = term.buffer.active
      const selection = [term.getSelectionPosition(), term.getSelection()]
      return JSON.stringify([selection, core.input.revision, region(), cursorX, cursorY])
    },
  }
}
