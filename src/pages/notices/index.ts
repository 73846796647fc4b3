import { soundName } from './sound/choice.ts'
import { forgetCustomSound, playSound } from './sound/player.ts'
import { BUILTIN_SOUNDS } from './sound/presets.ts'

export { initAgentMedia, type MediaItem, type ShowMedia } from './media/watcher.ts'
export type { FinishNotice } from './notice.ts'
export { noticesPart } from './part.ts'
export { NotifyOverlay } from './window/notify-overlay.tsx'

/** For the views in which the user chooses a sound. */
export const sounds = { builtin: BUILTIN_SOUNDS, playSound, forgetCustomSound, soundName }
