import type { IBufferLine } from '@xterm/xterm'
import type { GridLine } from './types.ts'

/** Stands for each cell that has no character of one unit, so that places in a line's text are its columns. */
const FILLER = '\u200b'

/** A line as the detectors read it; its cells are told where some characters are wide, or on request. */
export function gridLine(line: IBufferLine, withCells: boolean): GridLine {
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
