import { lazyView } from '#pages/kit/ui'
import type { PagePart } from '#pages/model/parts'

export const routerPart: PagePart = {
  settingsPages: { router: lazyView(async () => (await import('./router-settings.tsx')).RouterSettings) },
}
