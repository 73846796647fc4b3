import { detectCodexComposer } from './codex.ts'
import { AGENT_MARKER_RE, contentStart, isRule, MAX_LOOKUP, SHELL_MARKER_RE, SYSTEM_RE, textEnd } from './marks.ts'
import { detectOpencodeComposer } from './opencode.ts'
import { regionOf, regionText, withUnits } from './region.ts'
import { withEnd } from './row-end.ts'
import type { GridView, InputRegion, RegionRow } from './types.ts'

/** Agents leave so many columns free at the right, before the edge or the bar of their box. */
const RIGHT_MARGIN = 2

const isBlank = (text: string): boolean => text.trim() === ''

interface Marker {
  y: number
  /** Column of the first typed character. */
  textStart: number
  agent: boolean
}

/** The prompt, or its mark, at the start of a line. */
function markerOf(y: number, text: string, prompt?: string): Marker | undefined {
  if (prompt !== undefined && text.startsWith(prompt)) return { y, textStart: prompt.length, agent: false }
  const agentMark = AGENT_MARKER_RE.exec(text)
  const mark = (agentMark ?? (prompt === undefined ? SHELL_MARKER_RE.exec(text) : null))?.[0]
  if (mark === undefined) return
  // Behind the mark of an empty line there are only blanks: the text begins after the first one.
  const textStart = isBlank(text.slice(mark.length)) ? mark.trimEnd().length + 1 : mark.length
  return { y, textStart, agent: agentMark !== null }
}

/** The line with the prompt mark, at the cursor or some lines above it. */
function findMarker({ cursorY, firstY, line, prompt }: GridView): Marker | undefined {
  let marker: Marker | undefined
  for (let y = cursorY; y >= Math.max(firstY, cursorY - MAX_LOOKUP); y--) {
    const present = line(y)
    if (!present) break
    const { text, isWrapped } = present
    marker = markerOf(y, text, prompt) ?? marker
    // In a row that continues the one above, the sign may be a part of the command.
    if (!isWrapped && (marker || (y !== cursorY && isBlank(text)))) break
  }
  return marker
}

/** What a shell shows at the right edge, apart from the typed line: the time or the branch. */
const RIGHT_PROMPT_RE = /\s{4,}\S(?:\S|\s(?!\s{3}))*\s?$/

/** Blanks are typed text too where the cursor stands behind them, or where a shell's line goes on in the next row. */
function typedEnd(y: number, text: string, agent: boolean, { cols, cursorX, cursorY, line }: GridView): number {
  const below = line(y + 1)
  const typed = agent || below?.isWrapped ? text : text.replace(RIGHT_PROMPT_RE, '')
  const end = Math.max(textEnd(typed), y === cursorY ? cursorX : 0)
  if (agent || !below?.isWrapped || (isBlank(below.text) && cursorY <= y)) return end
  // A wide character that had no room leaves the last cell empty.
  return Math.max(end, below.cells?.[0]?.width === 2 ? cols - 1 : cols)
}

/** A prompt mark with the text behind it and the lines that go on under that text. */
function detectMarkedLine(grid: GridView): InputRegion | undefined {
  const marker = findMarker(grid)
  if (!marker) return
  const { y: top, textStart, agent } = marker
  const rows: RegionRow[] = []
  for (let y = top; y <= grid.lastY; y++) {
    const line = grid.line(y)
    if (!line) break
    const { text, isWrapped } = line
    const end = typedEnd(y, text, agent, grid)
    if (y > top && isWrapped) {
      rows.push(withUnits({ y, start: 0, end }, line))
      continue
    }
    const goesOn = !isBlank(text) && !SYSTEM_RE.test(text) && contentStart(text) === textStart && end > textStart
    const justBegun = agent && y === grid.cursorY && grid.cursorX >= textStart && contentStart(text) === text.length
    if (y > top && !goesOn && !justBegun) break
    rows.push(withUnits({ y, start: textStart, end: Math.max(textStart, end) }, line))
  }
  return regionOf(agent ? rows.map((row, i) => withEnd(row, rows[i + 1], grid, RIGHT_MARGIN)) : rows, grid, agent)
}

/** All lines between the rules of Claude Code's box, whatever the user has written there: paragraphs, code, lists. */
function detectRuledBox(grid: GridView): InputRegion | undefined {
  const { cursorY, firstY, lastY, line } = grid
  const isInside = (y: number): boolean => y >= firstY && y <= lastY && !isRule(line(y)?.text ?? '')
  let top = cursorY
  while (isInside(top)) top--
  let bottom = cursorY
  while (isInside(bottom)) bottom++
  const marker = top < cursorY ? markerOf(top + 1, line(top + 1)?.text ?? '') : undefined
  if (!marker?.agent || top < firstY || bottom > lastY) return
  const rows: RegionRow[] = []
  for (let y = top + 1; y < bottom; y++) {
    const present = line(y)
    if (!present) return
    const { text, isWrapped } = present
    const start = isWrapped && y > marker.y ? 0 : marker.textStart
    rows.push(withUnits({ y, start, end: Math.max(start, typedEnd(y, text, true, grid)) }, present))
  }
  const region = regionOf(
    rows.map((row, i) => withEnd(row, rows[i + 1], grid, RIGHT_MARGIN)),
    grid,
    true,
  )
  return { ...region, ruled: true }
}

/** Finds what the user is typing, in the box of an agent program or on a shell's prompt line. */
export function detectInputRegion(grid: GridView): InputRegion | undefined {
  if (grid.agent === 'opencode') return detectOpencodeComposer(grid)
  const own = grid.agent === 'codex' ? detectCodexComposer(grid) : detectRuledBox(grid)
  return own ?? detectMarkedLine(grid)
}

/** What stands in the box of an agent program, with its line breaks: a part of a long prompt may look like a shell's line. */
export function typedLines(grid: GridView): string {
  const found = detectInputRegion(grid)
  return found?.agent ? regionText(found, grid, 0, found.total) : ''
}
