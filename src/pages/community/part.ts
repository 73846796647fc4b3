import type { PagePart } from '#pages/model/parts'
import { initToasts } from './achievements/toasts.ts'

export const communityPart: PagePart = {
  watchers: { achievementToasts: initToasts },
}
