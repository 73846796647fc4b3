import { lazyView } from '#pages/kit/ui'
import { initBrowserStates } from '#pages/model/browser'
import type { PagePart } from '#pages/model/parts'
import { isTerminalKind } from '#shared/window/state'
import { followPicks } from './agents/pick-target.ts'
import { browserItem } from './pane-menu.ts'

export const browserPart: PagePart = {
  paneBodies: { browser: lazyView(async () => (await import('./browser-pane.tsx')).BrowserPane) },
  paneMenu: {
    browser: {
      order: 20,
      items: (workspace, pane) => (isTerminalKind(pane.agent) ? [browserItem(workspace, pane)] : []),
    },
  },
  settingsPages: { browser: lazyView(async () => (await import('./settings/browser-page.tsx')).BrowserPage) },
  watchers: { browserStates: initBrowserStates, browserPicks: followPicks },
}
