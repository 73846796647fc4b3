import { inCurrent } from '#pages/model/actions'
import { QUICK_KINDS } from '#pages/model/panes'
import type { PagePart } from '#pages/model/parts'
import { programsWith } from '#shared/programs/harness'
import { openAgentPane, openPane } from './add/open-panes.ts'
import { shareFirstTasks } from './launch/first-task.ts'
import { agentItems } from './pane-menu/pane-actions.tsx'

export const harnessPart: PagePart = {
  watchers: { firstTasks: shareFirstTasks },
  paneMenu: { agent: { order: 10, items: agentItems } },
  actions: {
    ...Object.fromEntries(
      programsWith('inMenus').map((program) => [
        `new-${program}`,
        inCurrent((workspace) => openAgentPane(workspace, program)),
      ]),
    ),
    ...Object.fromEntries(
      QUICK_KINDS.map(({ kind, action }) => [action, inCurrent((workspace) => openPane(workspace, kind))]),
    ),
  },
}
