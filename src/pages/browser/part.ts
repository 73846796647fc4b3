import { holdWindow } from '#pages/kit/system'
import { lazyView } from '#pages/kit/ui'
import { initBrowserStates } from '#pages/model/browser'
import type { PagePart } from '#pages/model/parts'
import { useStore } from '#pages/model/workspaces'
import { isTerminalKind } from '#shared/window/state'
import { followPicks } from './agents/pick-target.ts'
import { browserItem } from './pane-menu.ts'

/** Its web pages may ask the user to stay, and downloads end with the application: that only the main process knows. */
const hasBrowser = () =>
  useStore.getState().workspaces.some(({ panes }) => panes.some(({ agent }) => agent === 'browser'))

export const browserPart: PagePart = {
  paneBodies: { browser: lazyView(async () => (await import('./browser-pane.tsx')).BrowserPane) },
  paneMenu: {
    browser: {
      order: 20,
      items: (workspace, pane) => (isTerminalKind(pane.agent) ? [browserItem(workspace, pane)] : []),
    },
  },
  settingsPages: { browser: lazyView(async () => (await import('./settings/browser-page.tsx')).BrowserPage) },
  watchers: {
    browserStates: initBrowserStates,
    browserPicks: followPicks,
    browserAtWork: () => holdWindow(hasBrowser),
  },
}
