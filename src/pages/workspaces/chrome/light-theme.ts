import { DEFAULT_THEME, getTheme, isLightColor, THEME_BY_ID, THEMES } from '#pages/kit/themes'
import { useSettingsStore } from '#pages/model/settings'

/** The dark theme to return to. */
const KEY = 'yelto.lastDarkTheme'

export const isLightTheme = (themeId: string): boolean => isLightColor(getTheme(themeId).ui.bg)

function lastDarkTheme(): string {
  try {
    return localStorage.getItem(KEY) ?? ''
  } catch {
    return ''
  }
}

function rememberDarkTheme(themeId: string): void {
  try {
    localStorage.setItem(KEY, themeId)
  } catch {
    // Switching back then uses the default theme.
  }
}

export function toggleLightTheme(): void {
  const { settings, update } = useSettingsStore.getState()
  let theme = settings.themeId
  if (isLightTheme(theme)) {
    theme = lastDarkTheme()
    if (!THEME_BY_ID.has(theme)) theme = DEFAULT_THEME.id
  } else {
    rememberDarkTheme(theme)
    theme = THEMES.find(({ id }) => isLightTheme(id))?.id ?? 'light'
  }
  update({ themeId: theme })
  yelto.statsRecord?.('app_theme_changed', { theme })
}
