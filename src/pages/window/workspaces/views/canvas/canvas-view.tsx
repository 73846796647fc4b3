import { useEffect } from 'react'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { useCanvasBounds } from './bounds.ts'
import { PaneWindow } from './pane-window.tsx'
import './canvas.css'

/** Windows that follow the tiles wait for the canvas to keep its size for so long. */
const REFIT_MS = 200

/** A workspace's panes as windows on a free canvas. */
export function CanvasView({ workspace }: { workspace: Workspace }) {
  const { id, panes, canvasArranged } = workspace
  const [attach, bounds] = useCanvasBounds(id)

  useEffect(() => {
    if (canvasArranged !== false || !bounds) return
    const timer = setTimeout(() => useStore.getState().refitTiledCanvas(id), REFIT_MS)
    return () => clearTimeout(timer)
  }, [id, canvasArranged, bounds])

  return (
    <div ref={attach} className="canvas" data-canvas-workspace={id}>
      {panes.map((pane) => (
        <PaneWindow key={pane.id} workspaceId={id} paneId={pane.id} bounds={bounds} />
      ))}
    </div>
  )
}
