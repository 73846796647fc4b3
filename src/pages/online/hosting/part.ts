import { lazyView } from '#pages/kit/ui'
import type { PagePart } from '#pages/model/parts'

export const hostingPart: PagePart = {
  screens: { hosting: lazyView(async () => (await import('./hosting-view.tsx')).HostingView) },
}
