import { lazyView } from '#pages/kit/ui'

export const ChangesPanel = lazyView(async () => (await import('./changes-view.tsx')).ChangesView)
