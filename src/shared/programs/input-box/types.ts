export interface GridCell {
  chars: string
  /** 0 for the right half of a wide character. */
  width: number
}

export interface GridLine {
  /** The whole line, blanks at its end included; one character a column. */
  text: string
  /** Continues the line above. */
  isWrapped: boolean
  /** By column; always for Codex, else where some characters are wide. */
  cells?: GridCell[]
}

/** The screen as the detectors read it. Lines are those of the widget's buffer. */
export interface GridView {
  cols: number
  /** The harness that runs in the pane, else the pane's kind. */
  agent: string
  cursorX: number
  cursorY: number
  firstY: number
  lastY: number
  /** What stands before the text that a shell reads, if that is known; else the prompt mark has to be guessed. */
  prompt?: string
  line(y: number): GridLine | undefined
}

export interface RegionRow {
  y: number
  /** Columns; the text runs up to but excluding `end`. */
  start: number
  end: number
  /** The characters of each cell, where cells may be wide. */
  units?: string[]
  /** For each column from `start` to `end` inclusive: its index in `units`. */
  offsets?: number[]
  /** The typed text breaks after this row. */
  separator?: '\n'
}

export interface InputRegion {
  rows: RegionRow[]
  /** Characters of the typed text, line breaks included. */
  total: number
  /** Where in that text the program's cursor stands. */
  cursorIdx: number
  /** An agent's own box, not a shell's prompt line. */
  agent: boolean
  /** It lies between two rules: nothing else can be meant by its rows. */
  ruled?: true
}
