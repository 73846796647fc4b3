import { shareOptions } from '#pages/model/pane-runtime'
import type { PagePart } from '#pages/model/parts'
import { useSettingsStore } from '#pages/model/settings'
import { initRestarts } from './pane/restarts.ts'
import { shareLeftInput } from './pane/sleep.ts'
import { initUiScale } from './renderer/ui-scale.ts'

const FONT_DEFAULT = 13
const FONT_MIN = 8
const FONT_MAX = 32

const bumpFont = (delta?: number) => () => {
  const { settings, update } = useSettingsStore.getState()
  const wanted = delta === undefined ? FONT_DEFAULT : (settings.fontSize ?? FONT_DEFAULT) + delta
  update({ fontSize: Math.min(FONT_MAX, Math.max(FONT_MIN, wanted)) })
}

export const terminalPart: PagePart = {
  watchers: { uiScale: initUiScale, restarts: initRestarts, leftInput: shareLeftInput, paneOptions: shareOptions },
  actions: { 'font-bigger': bumpFont(+1), 'font-smaller': bumpFont(-1), 'font-reset': bumpFont() },
}
