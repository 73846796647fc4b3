import { lazyView } from '#pages/kit/ui'
import { openUrlInPane } from '#pages/model/browser'
import type { PagePart } from '#pages/model/parts'
import { initAgentMedia } from './answers/watcher.ts'
import { positions, used } from './player/positions.ts'
import { showMedia } from './show-media.ts'

export const mediaPart: PagePart = {
  paneBodies: { media: lazyView(async () => (await import('./media-pane.tsx')).MediaPane) },
  watchers: {
    positions: positions.share,
    used: used.share,
    agentMedia: initAgentMedia({
      files: showMedia,
      page: (url, place) => openUrlInPane(url, { ...place, background: true }),
    }),
  },
}
