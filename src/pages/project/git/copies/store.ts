import { create } from 'zustand'
import { useStore } from '#pages/model/workspaces'
import type { ParallelPaneView } from '#shared/project/git'

export const useParallel = create<{ byPane: Partial<Record<string, ParallelPaneView>> }>()(() => ({ byPane: {} }))

const show = (views: ParallelPaneView[]) =>
  useParallel.setState({ byPane: Object.fromEntries(views.map((view) => [view.paneId, view])) })

export function startParallelSync(): () => void {
  yelto.parallelList().then(show, () => {}) // the next change brings the whole list
  const stopViews = yelto.onParallelState(show)
  const stopMoves = yelto.onParallelPaneCwd(({ paneId, cwd }) => useStore.getState().setPaneCwd(paneId, cwd))
  return () => {
    stopViews?.()
    stopMoves?.()
  }
}
