import type { IBufferRange, Terminal } from '@xterm/xterm'
import { findLinkSpans, type PlaceInFile } from '#pages/kit/links'
import { type CellStrip, groupAt, type RowGroup, readRows, startsIndented, trimStrip } from './rows.ts'

/** One reading of a link on the screen. */
export interface LinkVariant {
  text: string
  /** That the output names behind the path. */
  line?: number
  /** Sort keys of the first cell and of the cell after the last one. */
  start: number
  end: number
  range: IBufferRange
  /** Touches the line that was asked about. */
  here: boolean
}

export interface LinkCandidate {
  kind: 'url' | 'path'
  base: LinkVariant
  /** Longer readings, longest first. */
  alts: LinkVariant[]
}

/** No terminal has so many columns. */
const CELL_ROW = 65_536

/** How two neighbouring lines may belong together. */
type Join = 'none' | 'space' | 'tight'

function append(strip: CellStrip, next: CellStrip, join: Join): CellStrip {
  const joined = {
    chars: [...strip.chars],
    ys: [...strip.ys],
    xs: [...strip.xs],
    ws: [...strip.ws],
  }
  const last = strip.chars.length - 1
  if (join === 'space' && last >= 0) {
    joined.chars.push(' ')
    joined.ys.push(strip.ys[last]!)
    joined.xs.push(strip.xs[last]!)
    joined.ws.push(strip.ws[last]!)
  }
  for (const key of ['ys', 'xs', 'ws'] as const) joined[key].push(...next[key])
  joined.chars.push(...next.chars)
  return joined
}

/** Where a part of the joined text stands on the screen; nothing when it runs past the text. */
function variantOf(
  strip: CellStrip,
  { text, line }: PlaceInFile,
  from: number,
  to: number,
  group: RowGroup,
): LinkVariant | undefined {
  if (to <= from || to > strip.chars.length) return
  const last = to - 1
  const [y1, x1] = [strip.ys[from]!, strip.xs[from]!]
  const [y2, x2] = [strip.ys[last]!, strip.xs[last]! + strip.ws[last]!]
  return {
    text,
    ...(line !== undefined && { line }),
    start: y1 * CELL_ROW + x1,
    end: y2 * CELL_ROW + x2,
    range: { start: { x: x1 + 1, y: y1 + 1 }, end: { x: x2, y: y2 + 1 } },
    here: y1 <= group.to && y2 >= group.from,
  }
}

interface Neighbour {
  strip: CellStrip
  joins: readonly Join[]
}

const NO_NEIGHBOUR: Neighbour = { strip: { chars: [], ys: [], xs: [], ws: [] }, joins: ['none'] }

const neighbour = (strip: CellStrip): Neighbour =>
  strip.chars.length > 0 ? { strip, joins: ['space', 'tight'] } : NO_NEIGHBOUR

/**
 * What may be a link on a buffer line (from 1). A path can go on over lines that the terminal wrapped and over ones
 * that an agent broke itself; lines within `skip` are the user's own input and never belong to one.
 */
export function computeCandidates(lineNumber: number, term: Terminal, skip: RowGroup): LinkCandidate[] {
  const group = groupAt(term, lineNumber - 1)
  const isOutside = ({ from, to }: RowGroup): boolean => to < skip.from || from > skip.to

  let before = NO_NEIGHBOUR
  if (group.from > 0 && startsIndented(term, group.from)) {
    const above = groupAt(term, group.from - 1)
    if (isOutside(above)) before = neighbour(trimStrip(readRows(term, above.from, above.to), { end: true }))
  }
  let after = NO_NEIGHBOUR
  if (term.buffer.active.getLine(group.to + 1) && startsIndented(term, group.to + 1)) {
    const below = groupAt(term, group.to + 1)
    if (isOutside(below)) after = neighbour(trimStrip(readRows(term, below.from, below.to), { start: true }))
  }
  const here = trimStrip(readRows(term, group.from, group.to), {
    start: before !== NO_NEIGHBOUR,
    end: after !== NO_NEIGHBOUR,
  })
  if (here.chars.length === 0) return []

  const found = new Map<string, LinkCandidate>()
  for (const first of before.joins) {
    for (const second of after.joins) {
      const strip = append(append(before.strip, here, first), after.strip, second)
      for (const { kind, text, line, start, end, alts = [] } of findLinkSpans(strip.chars.join(''))) {
        // Only paths go on without a gap: the next line rarely belongs to an address.
        if (kind === 'url' && (first === 'tight' || second === 'tight')) continue
        const base = variantOf(strip, { text, line }, start, end, group)
        if (!base) continue
        const longer = alts.flatMap((alt) => variantOf(strip, alt, start, alt.end, group) ?? [])
        if (![base, ...longer].some((variant) => variant.here)) continue
        const key = JSON.stringify([kind, base.start, text, longer.map((variant) => variant.text)])
        if (!found.has(key)) found.set(key, { kind, base, alts: longer })
      }
    }
  }
  return [...found.values()]
}
