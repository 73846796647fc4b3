import type { PagePart } from '#pages/model/parts'
import { playCallSounds } from './call-sound.ts'
import { reportInView } from './in-view.ts'
import { initPaneUsage } from './pane-usage.ts'
import { soundItems } from './sound-menu.tsx'

export const noticesPart: PagePart = {
  watchers: { callSounds: playCallSounds, inView: reportInView, paneUsage: initPaneUsage },
  paneMenu: { sound: { order: 30, items: soundItems } },
}
