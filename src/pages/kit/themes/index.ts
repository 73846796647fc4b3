import './styles.css'

export {
  applyUiTheme,
  DEFAULT_THEME,
  getTheme,
  isLightColor,
  THEME_BY_ID,
  themeVars,
} from './apply.ts'
export { lastTheme, wearTheme } from './last-theme.ts'
export { THEMES } from './theme-table.ts'
