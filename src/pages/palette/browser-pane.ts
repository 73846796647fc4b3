import { useStore } from '#pages/workspaces/store'
import type { Workspace } from '#shared/state'

/** A workspace has one browser of its own: asked for again, it gets the focus. Answers whether one was asked for. */
export function showBrowser({ id, panes, browserProfileId: profileId }: Workspace): 'added' | 'shown' {
  const own = panes.find(({ agent, browser }) => agent === 'browser' && browser?.scope !== 'pane')
  if (own) useStore.getState().setActivePane(id, own.id)
  else useStore.getState().addPane(id, 'browser', 'grid', undefined, 'Браузер', { scope: 'workspace', profileId })
  return own ? 'shown' : 'added'
}
