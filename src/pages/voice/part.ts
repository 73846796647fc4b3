import { lazyView } from '#pages/kit/ui'
import type { PagePart } from '#pages/model/parts'

export const voicePart: PagePart = {
  settingsPages: { voice: lazyView(async () => (await import('./settings/voice-page.tsx')).VoicePage) },
}
