import type { Theme } from './theme.ts'
import { THEMES } from './theme-table.ts'

export const DEFAULT_THEME: Theme = THEMES[0]
export const THEME_BY_ID: ReadonlyMap<string, Theme> = new Map(THEMES.map((theme) => [theme.id, theme]))

export const getTheme = (id?: string | null): Theme => THEME_BY_ID.get(id ?? '') ?? DEFAULT_THEME

/** Above this share of full brightness a colour counts as light. */
const LIGHT_FROM = 0.6

/** Reads "#rrggbb" with or without an opacity behind it; any other way to write a colour counts as dark. */
export function isLightColor(color: string): boolean {
  const digits = /^#?([\da-f]{2})([\da-f]{2})([\da-f]{2})/i.exec(color.trim())
  if (!digits) return false
  const [red = 0, green = 0, blue = 0] = digits.slice(1).map((pair) => Number.parseInt(pair, 16))
  return (0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255 > LIGHT_FROM
}

/** The text colour in force, thinned: follows the theme by itself. */
const inkLayer = (percent: number): string => `color-mix(in srgb, var(--ink) ${percent}%, transparent)`

/** Text on a terminal card whose lightness is not the interface's. */
const DARK_CARD = { text: '#d7dae0', dim: '#8b90a0', faint: '#6e7589', elev: '#1b1e2a', line: '#262a38' }

/** Every property each time, so that nothing of the theme before survives. */
export function themeVars({ ui, terminal }: Theme) {
  const light = isLightColor(ui.bg)
  const term = ui.term ?? terminal.background
  const card =
    isLightColor(term) === light
      ? {
          text: ui.text,
          dim: ui.textDim,
          faint: ui.textFaint,
          elev: ui.bgElev2,
          line: ui.border,
        }
      : DARK_CARD
  return {
    '--bg': ui.bg,
    '--pane': ui.bgElev,
    '--composer': ui.bgElev2,
    '--accent': ui.accent,
    '--ink': ui.text,
    '--ink-2': ui.textDim,
    '--ink-3': ui.textFaint,
    '--sep': ui.border,
    '--panel-stroke': ui.panelStroke ?? ui.border,
    '--block': ui.block ?? inkLayer(4),
    '--block-stroke': ui.blockStroke ?? inkLayer(8),
    '--chip': ui.chip ?? inkLayer(6),
    '--hover': ui.hover ?? inkLayer(5),
    '--selected': ui.selected ?? inkLayer(10),
    '--run': ui.run ?? (light ? '#15803d' : '#4ade80'),
    '--idle': ui.idle ?? '#737373',
    '--fail': ui.fail ?? (light ? '#c71930' : '#ff6568'),
    '--warn': ui.warn ?? (light ? '#92400e' : '#fbbf24'),
    '--term-green': terminal.green,
    '--term-amber': terminal.yellow,
    '--term-blue': terminal.blue,
    colorScheme: light ? 'light' : 'dark',
    '--term': term,
    '--term-text': card.text,
    '--term-dim': card.dim,
    '--term-faint': card.faint,
    '--term-elev': card.elev,
    '--term-line': card.line,
  }
}

/** Aliases that the stylesheet derives from the tokens; an inline value would freeze them. */
const LEGACY_INLINE = ['--bg-elev', '--bg-elev-2', '--border', '--text', '--text-dim', '--text-faint']

export function applyUiTheme(theme: Theme): void {
  const { style, classList } = document.documentElement
  for (const name of LEGACY_INLINE) style.removeProperty(name)
  const { colorScheme, ...vars } = themeVars(theme)
  style.setProperty('color-scheme', colorScheme)
  for (const [name, value] of Object.entries(vars)) style.setProperty(name, value)
  classList.toggle('light-ui', isLightColor(theme.ui.bg))
}
