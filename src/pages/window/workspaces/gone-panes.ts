import { forgetTyped } from '#pages/model/chats'
import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { whenPanesGo } from '#pages/model/workspaces'

/** What was noted of a pane, or begun in one of its fields, goes with it. */
export const forgetGonePanes = (): (() => void) =>
  whenPanesGo((paneId) => {
    usePaneRuntimeStore.getState().forget(paneId)
    forgetTyped((place) => place.endsWith(`:${paneId}`))
  })
