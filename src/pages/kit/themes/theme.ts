/** Colours of the terminal widget, each "#rrggbb". */
export interface TerminalPalette {
  background: string
  foreground: string
  cursor: string
  selectionBackground: string
  black: string
  red: string
  green: string
  yellow: string
  blue: string
  magenta: string
  cyan: string
  white: string
  brightBlack: string
}

/** Colours of the interface: "#rrggbb", or "#rrggbbaa" everywhere but in `bg`. What is left out is derived. */
export interface UiColors {
  bg: string
  bgElev: string
  bgElev2: string
  border: string
  text: string
  textDim: string
  textFaint: string
  accent: string
  panelStroke?: string
  block?: string
  blockStroke?: string
  chip?: string
  hover?: string
  selected?: string
  run?: string
  idle?: string
  fail?: string
  warn?: string
  /** Background of terminal cards, where it differs from the palette's. */
  term?: string
}

export interface Theme {
  id: string
  name: string
  terminal: TerminalPalette
  ui: UiColors
}
