import { lazyView } from '#pages/kit/ui'

export { showMedia } from './show-media.ts'

export const MediaPreview = lazyView(async () => (await import('./media-preview.tsx')).MediaPreview)
