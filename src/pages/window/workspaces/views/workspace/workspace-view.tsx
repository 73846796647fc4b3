import { memo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { resolveBackground, useBackgroundStyle } from '#pages/model/backgrounds'
import { WorkspaceVisibility } from '#pages/model/panes'
import { usePage } from '#pages/model/parts'
import { useSettingsStore } from '#pages/model/settings'
import { AgentPullPins, LaunchGrid } from '#pages/programs/harness'
import type { Workspace } from '#shared/window/state'
import { CanvasView } from '../canvas/canvas-view.tsx'
import { LayoutView } from '../split/layout-view.tsx'
import { WorkspaceDialogs } from './workspace-dialogs.tsx'
import './workspace.css'

interface WorkspaceViewProps {
  workspace: Workspace
  visible?: boolean
}

/** The screen of one workspace. Hidden, it keeps everything in it as it is. */
export const WorkspaceView = memo(function WorkspaceView({ workspace, visible = true }: WorkspaceViewProps) {
  const { id, panes } = workspace
  const feet = Object.entries(usePage().workspaceFeet)
  const settings = useSettingsStore(
    useShallow(({ settings: { backgroundId, backgroundDim, backgroundBlur } }) => ({
      backgroundId,
      backgroundDim,
      backgroundBlur,
    })),
  )
  const background = useBackgroundStyle(
    resolveBackground(workspace, settings),
    settings.backgroundDim,
    settings.backgroundBlur,
  )

  const mode = workspace.layoutMode ?? 'split'
  const maximized = panes.some((pane) => pane.id === workspace.maximizedPaneId)
  return (
    <WorkspaceVisibility value={visible}>
      <div className="workspace-view" hidden={!visible} aria-hidden={!visible}>
        {visible && <AgentPullPins workspaceId={id} />}
        <div
          className={`terminals-area backdrop mode-${mode} ${maximized ? 'has-max' : ''}`}
          data-workspace-area={id}
          style={background}
        >
          <Panes workspace={workspace} />
        </div>
        {panes.length > 0 && feet.map(([key, { View }]) => <View key={key} workspace={workspace} />)}
        {visible && <WorkspaceDialogs workspace={workspace} />}
      </div>
    </WorkspaceVisibility>
  )
})

function Panes({ workspace }: { workspace: Workspace }) {
  if (workspace.panes.length === 0) return <LaunchGrid workspace={workspace} />
  if (workspace.layoutMode === 'canvas') return <CanvasView workspace={workspace} />
  return workspace.layout && <LayoutView node={workspace.layout} workspace={workspace} />
}
