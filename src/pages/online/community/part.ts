import { lazyView } from '#pages/kit/ui'
import { followCommunity } from '#pages/model/community'
import type { PagePart } from '#pages/model/parts'
import { shareUnsure } from './composer/drafts.ts'
import { CommunityDock } from './dock/dock.tsx'
import { paneTabs } from './pane/pane-tabs.ts'

export const communityPart: PagePart = {
  screens: { messenger: lazyView(async () => (await import('./messenger/messenger-view.tsx')).MessengerView) },
  layers: { communityDock: { View: CommunityDock, beside: true, failure: 'Чат дал сбой' } },
  paneBodies: { community: lazyView(async () => (await import('./pane/community-pane.tsx')).PaneBody) },
  watchers: { community: followCommunity, communityTabs: paneTabs.share, unsure: shareUnsure },
}
