import { create } from 'zustand'
import { useStore } from '#pages/model/workspaces'
import type { PaneRef } from '../drag/payload.ts'

/** Where the user works on the main canvas. He goes on there when he comes back from another screen. */
export const useCanvasFocus = create<{ paneId?: string; before?: string }>()(() => ({}))

/** Without a pane the window in front has it. */
export const focusOnCanvas = (paneId?: string): void =>
  useCanvasFocus.setState((now) => (now.paneId === paneId ? now : { paneId, before: paneId && now.paneId }))

/** For what the user himself wants to see there: the last of the panes lies in front and gets what he types. */
export function bringToCanvas(panes: readonly PaneRef[]): void {
  const { addToMainCanvas, bringMainItemToFront, mainCanvasAuto } = useStore.getState()
  for (const { workspaceId, paneId } of panes) {
    addToMainCanvas(workspaceId, paneId)
    if (!mainCanvasAuto) bringMainItemToFront(paneId)
    focusOnCanvas(paneId)
  }
}
