import { ofApplication } from '#pages/kit/system'
import { applyUiTheme, getTheme } from './apply.ts'
import type { Theme } from './theme.ts'

const KEY = 'yelto.lastTheme'

/** For a page that draws before it has the settings, or never gets them: all our windows share this note. */
export const lastTheme = (): Theme => getTheme(ofApplication.read(KEY))

/** Gives the page and its window the theme's colours, and the next window too. */
export function wearTheme(theme: Theme): void {
  applyUiTheme(theme)
  void yelto.windowSetTitleBarOverlay({ color: theme.ui.bg, symbolColor: theme.ui.textDim })
  ofApplication.write(KEY, theme.id)
}
