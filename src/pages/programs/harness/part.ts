import { inCurrent } from '#pages/model/actions'
import type { PagePart } from '#pages/model/parts'
import { openPane } from './add/open-panes.ts'
import { launchEnginePane } from './engines/store.ts'
import { agentItems } from './pane-menu/pane-actions.tsx'

export const harnessPart: PagePart = {
  paneMenu: { agent: { order: 10, items: agentItems } },
  actions: {
    'new-claude': inCurrent((workspace) => openPane(workspace, 'claude')),
    'new-codex': inCurrent((workspace) => openPane(workspace, 'codex')),
    'new-opencode': inCurrent(({ id }) => launchEnginePane(id, 'opencode')),
    'new-shell': inCurrent((workspace) => openPane(workspace, 'shell')),
    'new-browser': inCurrent((workspace) => openPane(workspace, 'browser')),
    'new-phone': inCurrent((workspace) => openPane(workspace, 'phone')),
  },
}
