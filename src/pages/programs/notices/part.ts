import type { PagePart } from '#pages/model/parts'
import { initFinishSounds } from './finish/watcher.ts'
import { initPaneUsage } from './pane-usage.ts'
import { soundItems } from './sound-menu.tsx'

export const noticesPart: PagePart = {
  watchers: { finishSounds: initFinishSounds, paneUsage: initPaneUsage },
  paneMenu: { sound: { order: 30, items: soundItems } },
}
