import { record } from '#pages/kit/system'
import { mainCanvasSize, useStore } from '#pages/model/workspaces'

/** Tells the statistics when this window goes full screen, by whichever key or menu; the returned function ends it. */
export function countFullScreen(): () => void {
  const end = yelto.onWindowFullscreenChanged((on) => {
    if (on) record('fullscreen_toggled', { canvasLen: mainCanvasSize(useStore.getState()) })
  })
  return () => end?.()
}

/** Gives a workspace a window of its own. */
export function popOutWorkspace(id: string): void {
  record('workspace_popout', { count: new Set([...useStore.getState().poppedOut, id]).size })
  void yelto.popoutWorkspace(id)
}
