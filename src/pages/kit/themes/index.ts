import './styles.css'

export {
  applyUiTheme,
  DEFAULT_THEME,
  getTheme,
  inkLayer,
  isLightColor,
  THEME_BY_ID,
  themeVars,
} from './apply.ts'
export type { TerminalPalette, Theme, UiColors } from './theme.ts'
export { THEMES } from './theme-table.ts'
