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
  /** The part of the typed text that is selected, by a selection that begins in it. */
  selectionSpan(): RegionSpan | undefined
  /** Keys that erase that part; empty when there is none or it can't be erased. */
  selectionEraseSeq(): string
  spanText(span: RegionSpan): string
  /** The typed text behind a selection that lies wholly inside the box; else empty. */
  selectedText(): string
  /** Selects the whole typed text; false when no input line is on screen. */
  selectInputLine(): boolean
  /** Changes whenever the user types, selects or the box changes. */
  selectionStamp(): string
}

export function createInputBox(core: PaneCore): InputBox {
  const { page, widget } = core
  const { term } = widget

  const gridView = (): GridView => {
    const pane = page.pane()
    return gridOf(term, harnessOf(pane) ?? pane.agent)
  }

  /** The prompts of shells have the mark of Claude Code too, also within tmux; that has rules around it. */
  const isAgents = ({ agent, ruled, rows }: InputRegion): boolean =>
    agent && (ruled || isForAgent(page.pane()) || showsCodexMark(gridView().line(rows[0]?.y ?? -1)?.text))

  const region = (): InputRegion | undefined => {
    const found = detectInputRegion(gridView())
    if (found && isAgents(found)) return found
    // What looks like a prompt in a full-screen program is part of its picture, and below a prompt a program reads its input.
    const { type, baseY, cursorY } = term.buffer.active
    return type === 'normal' && found?.rows.some(({ y }) => y === baseY + cursorY) ? found : undefined
  }

  const selectionSpan = (): RegionSpan | undefined => {
    const selected = term.hasSelection() ? term.getSelectionPosition() : undefined
    const found = selected && region()
    const first = found?.rows[0]
    // Who selects output and some of the box with it means to copy: no letter may replace his prompt.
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
    runsAgent() {
      if (isForAgent(page.pane())) return true
      const found = region()
      return (found && isAgents(found)) || detectOpencodeComposer(gridView()) !== undefined
    },
    typedText() {
      const found = region()
      return found && found.total > 0 ? regionJoinedText(found, gridView()) : ''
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
      if (!span || !selected || !last || selected.end.y > last.y) return ''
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
