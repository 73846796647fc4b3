import { useSettingsStore } from '#pages/model/settings'

export interface TermMetrics {
  /** Width of a terminal column in px, a fraction. */
  cellW: number
  /** Height of a terminal row in whole px. */
  cellH: number
  /** What a pane's frame adds around the terminal grid. */
  chromeW: number
  chromeH: number
}

/** Size of a layout area in whole px. */
export interface AreaBounds {
  width: number
  height: number
}

export interface Size {
  w: number
  h: number
}

export interface Rect extends Size {
  x: number
  y: number
}

/** The terminal that every automatic layout aims at. */
export const WANT_COLS = 80
export const WANT_ROWS = 24
/** Gap between the panes of a split layout; the resizer bars lie in it. */
export const GRID_GAP = 10
export const MIN_TERM_COLS = 20
export const MIN_TERM_ROWS = 4

const DEFAULT_FONT_SIZE = 13
const MIN_FONT_SIZE = 8
/** Widths and heights of the terminal font, as shares of its size, and the terminal's line height. */
const GLYPH_W = 0.586
const GLYPH_H = 1.2
const LINE_HEIGHT = 1.15

export function termMetrics(fontSize?: number): TermMetrics {
  const valid = typeof fontSize === 'number' && Number.isFinite(fontSize) && fontSize > 0
  const size = valid ? Math.max(fontSize, MIN_FONT_SIZE) : DEFAULT_FONT_SIZE
  return { cellW: size * GLYPH_W, cellH: Math.ceil(size * GLYPH_H * LINE_HEIGHT), chromeW: 41, chromeH: 52 }
}

/** For the font size of this moment. */
export const layoutMetrics = (): TermMetrics => termMetrics(useSettingsStore.getState().settings.fontSize)

/** The pane that holds a terminal of so many cells. */
export const paneSizeFor = (cols: number, rows: number, m: TermMetrics = termMetrics()): Size => ({
  w: Math.ceil(cols * m.cellW + m.chromeW),
  h: Math.ceil(rows * m.cellH + m.chromeH),
})

/** The smallest size a split child may be dragged to along an axis. */
export function minSplitCellPx(axis: 'x' | 'y', floor: number, m: TermMetrics = termMetrics()): number {
  const least = paneSizeFor(MIN_TERM_COLS, MIN_TERM_ROWS, m)
  return Math.max(floor, axis === 'x' ? least.w : least.h)
}

export const usable = (b: AreaBounds | null | undefined): b is AreaBounds => !!b && b.width > 0 && b.height > 0
