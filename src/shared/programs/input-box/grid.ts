import type { GridLine, GridView } from './types.ts'

interface Line {
  readonly length: number
  readonly isWrapped: boolean
  translateToString(trimRight: boolean): string
  getCell(x: number): { getChars(): string; getWidth(): number } | undefined
}

/** What a pane's widget and its mirror have in common. */
interface Screen {
  readonly cols: number
  readonly rows: number
  readonly buffer: {
    readonly active: {
      readonly baseY: number
      readonly cursorX: number
      readonly cursorY: number
      getLine(y: number): Line | undefined
    }
  }
}

/** Stands for each cell that has no character of one unit, so that places in a line's text are its columns. */
const FILLER = '\u200b'

/** A line as the detectors read it; its cells are told where some characters are wide, or on request. */
function gridLine(line: Line, withCells: boolean): GridLine {
  const { isWrapped } = line
  const text = line.translateToString(false)
  const plain = text.length === line.length && !/[\ud800-\udfff]/.test(text)
  if (plain && !withCells) return { text, isWrapped }
  const cells = Array.from({ length: line.length }, (_, x) => {
    const cell = line.getCell(x)
    return { chars: cell?.getChars() ?? '', width: cell?.getWidth() ?? 1 }
  })
  const unitOf = ({ chars, width }: (typeof cells)[number]): string =>
    width === 0 || /^[\ud800-\udfff]/.test(chars) ? FILLER : (chars[0] ?? ' ')
  return { text: plain ? text : cells.map(unitOf).join(''), isWrapped, cells }
}

/** `agent`: the program that runs in the pane, else the pane's kind. */
export function gridOf({ cols, rows, buffer: { active } }: Screen, agent: string): GridView {
  const { baseY, cursorX, cursorY } = active
  return {
    cols,
    agent,
    cursorX,
    cursorY: baseY + cursorY,
    firstY: baseY,
    lastY: baseY + rows - 1,
    line(y) {
      const line = active.getLine(y)
      return line && gridLine(line, agent === 'codex')
    },
  }
}
