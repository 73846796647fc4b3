import type { ComponentProps } from 'react'
import type { PagePart } from '#pages/app/root'
import { connectTerminalNeighbours } from '#pages/terminal'
import { AddAgentButton, PaneAddButton } from './add/add-buttons.tsx'
import { useEnginesStore, useLaptopEngine } from './engines/store.ts'
import { LaunchGrid } from './launch/launch-grid.tsx'
import { useModelCatalogs } from './options/catalogs.ts'
import { EffortPicker } from './options/effort-picker.tsx'
import { effortsFor, modelLabel, PERMISSION_MODES, permissionModeLabel } from './options/tables.ts'
import { AgentPullButton } from './pull/pull-button.tsx'
import { AgentPullPins } from './pull/pull-pins.tsx'
import { launchAgentBatch } from './pull/queue.ts'
import { bumpQuickAction, resolveQuickBar } from './quick/quick-actions.ts'
import { ResumeTurns } from './resume/resume-turns.tsx'
import { fmtSince, useActivityTexts, useAgentActivity } from './status/activity.ts'
import { AgentStatusIcon } from './status/status-icon.tsx'
import { initAgentStatuses, usePaneFinishedAt, usePaneStatus } from './status/store.ts'
import { confirmArchive, useWorkspaceStatus } from './status/workspace-status.ts'

connectTerminalNeighbours({
  usePaneStatus,
  agentOptions: {
    useModelCatalogs: () => useModelCatalogs(),
    modelLabel,
    effortsFor,
    EffortPicker,
    permissionModes: PERMISSION_MODES,
    permissionModeLabel,
  },
})

/** Among the quick buttons of the title bar it looks like the others. */
const QuickPullButton = (props: ComponentProps<typeof AgentPullButton>) => (
  <AgentPullButton {...props} className="ui-button ui-quiet title-quick" />
)

/** The agents' place in the page. */
export const harnessPart: PagePart = {
  watchers: [initAgentStatuses],
  layers: [{ View: ResumeTurns }],
  frame: {
    useWorkspaceStatus,
    usePaneFinishedAt,
    StatusIcon: AgentStatusIcon,
    confirmArchive,
    quickBar: resolveQuickBar,
    countQuickAction: bumpQuickAction,
    AgentPullButton: QuickPullButton,
    launchAgents: launchAgentBatch,
    AddAgentButton,
    useLaptopEngine,
    detectEngines: () => void useEnginesStore.getState().detect(),
  },
  views: {
    usePaneStatus,
    useAgentActivity,
    useActivityTexts,
    fmtSince: (since) => fmtSince(since),
    LaunchGrid,
    AgentPullPins,
    PaneAddButton,
  },
}
