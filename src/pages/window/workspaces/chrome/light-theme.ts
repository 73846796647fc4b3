import { ofApplication } from '#pages/kit/system'
import { DEFAULT_THEME, getTheme, isLightColor, THEME_BY_ID, THEMES } from '#pages/kit/themes'
import { useSettingsStore } from '#pages/model/settings'

export const isLightTheme = (themeId: string): boolean => isLightColor(getTheme(themeId).ui.bg)

export function toggleLightTheme(): void {
  const { settings, update } = useSettingsStore.getState()
  let theme = settings.themeId
  if (isLightTheme(theme)) {
    theme = ofApplication.read('yelto.lastDarkTheme') ?? ''
    if (!THEME_BY_ID.has(theme)) theme = DEFAULT_THEME.id
  } else {
    ofApplication.write('yelto.lastDarkTheme', theme)
    theme = THEMES.find(({ id }) => isLightTheme(id))?.id ?? 'light'
  }
  update({ themeId: theme })
  yelto.statsRecord('app_theme_changed', { theme })
}
