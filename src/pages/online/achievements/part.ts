import type { PagePart } from '#pages/model/parts'
import { AchievementsHost } from './achievements-modal.tsx'
import { ToastHost } from './toast-host.tsx'
import { initToasts } from './toasts.ts'

export const achievementsPart: PagePart = {
  layers: {
    achievements: { View: AchievementsHost },
    achievementToasts: { View: ToastHost, early: true },
  },
  watchers: { achievementToasts: initToasts },
}
