import type { MenuItem } from '#pages/kit/ui'
import { addBrowserBeside } from '#pages/model/browser'
import { useStore } from '#pages/model/workspaces'
import type { Pane, Workspace } from '#shared/window/state'

/** For the menu of an agent's pane: its own browser. */
export function browserItem(workspace: Workspace, pane: Pane): MenuItem {
  const bound = workspace.panes.find(({ agent, browser }) => agent === 'browser' && browser?.boundPaneId === pane.id)
  if (bound) {
    const focus = (): void => useStore.getState().setActivePane(workspace.id, bound.id)
    const tooltip = `Перейти в браузер этого терминала («${bound.title}»)`
    return { label: 'Открыть браузер панели', icon: 'browser', tooltip, run: focus }
  }
  return {
    label: 'Браузер рядом',
    icon: 'browser',
    tooltip: 'Открыть браузер рядом с этим терминалом',
    run() {
      addBrowserBeside(workspace, pane)
      yelto.statsRecord('browser_pane_added', { agent: pane.agent })
    },
  }
}
