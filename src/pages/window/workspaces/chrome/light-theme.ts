import { DEFAULT_THEME, getTheme, isLightColor, THEME_BY_ID, THEMES } from '#pages/kit/themes'
import { readKept, writeKept } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'

export const isLightTheme = (themeId: string): boolean => isLightColor(getTheme(themeId).ui.bg)

export function toggleLightTheme(): void {
  const { settings, update } = useSettingsStore.getState()
  let theme = settings.themeId
  if (isLightTheme(theme)) {
    theme = readKept('lastDarkTheme') ?? ''
    if (!THEME_BY_ID.has(theme)) theme = DEFAULT_THEME.id
  } else {
    writeKept('lastDarkTheme', theme)
    theme = THEMES.find(({ id }) => isLightTheme(id))?.id ?? 'light'
  }
  update({ themeId: theme })
  yelto.statsRecord('app_theme_changed', { theme })
}
