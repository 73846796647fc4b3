import type { PagePart } from '#pages/app/root'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { suppressFinishSound } from './finish/suppressed.ts'
import { initFinishSounds } from './finish/watcher.ts'
import { initPaneUsage } from './pane-usage.ts'
import { resolveSound, soundName } from './sound/choice.ts'
import { playSound } from './sound/player.ts'

/** What the page gets from here: news of finished agents, their sounds, and the marks of used panes. */
export const noticesPart: PagePart = {
  watchers: [initFinishSounds, initPaneUsage],
  suppressFinishSound,
  playFinishSound({ id }) {
    const { settings } = useSettingsStore.getState()
    playSound(resolveSound(id, useStore.getState().workspaces, settings), settings.soundVolume)
  },
  views: { soundName },
}
