import { lazyView } from '#pages/kit/ui'
import type { PagePart } from '#pages/model/parts'

export const networkPart: PagePart = {
  settingsPages: { network: lazyView(async () => (await import('./network-settings.tsx')).NetworkSettings) },
}
