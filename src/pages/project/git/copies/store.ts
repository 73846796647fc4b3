import { create } from 'zustand'
import { currentWorkspace } from '#pages/model/actions'
import { useStore } from '#pages/model/workspaces'
import type { ParallelPaneView } from '#shared/project/git'

interface Parallel {
  byPane: Partial<Record<string, ParallelPaneView>>
  /** by the folder of a workspace; missing or empty where agents get copies of their own */
  shared: Partial<Record<string, string>>
}

export const useParallel = create<Parallel>()(() => ({ byPane: {}, shared: {} }))

const show = (views: ParallelPaneView[]) =>
  useParallel.setState({ byPane: Object.fromEntries(views.map((view) => [view.paneId, view])) })

/** Why no agent of the workspace can get a copy of its own, as far as it is known; looks again meanwhile. */
export function whyPanesShare(root: string): string | undefined {
  if (root) {
    yelto.parallelObstacle(root).then(
      (reason) => useParallel.setState(({ shared }) => ({ shared: { ...shared, [root]: reason } })),
      () => {}, // the menu then says what the user has chosen
    )
  }
  return useParallel.getState().shared[root]
}

export function startParallelSync(): () => void {
  yelto.parallelList().then(show, () => {}) // the next change brings the whole list
  const stopViews = yelto.onParallelState(show)
  const stopMoves = yelto.onParallelPaneCwd(({ paneId, cwd }) => useStore.getState().setPaneCwd(paneId, cwd))
  let shown = ''
  const lookAtFolder = () => {
    const { root = '' } = currentWorkspace() ?? {}
    if (root !== shown) whyPanesShare(root)
    shown = root
  }
  lookAtFolder()
  const stopLooking = useStore.subscribe(lookAtFolder)
  return () => {
    stopLooking()
    stopViews?.()
    stopMoves?.()
  }
}
