import { lazyView } from '#pages/kit/ui'
import type { PagePart } from '#pages/model/parts'

export const phonePart: PagePart = {
  paneBodies: { phone: lazyView(async () => (await import('./phone-pane.tsx')).PhonePane) },
}
