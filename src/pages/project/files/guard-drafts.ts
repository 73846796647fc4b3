import { holdWindow } from '#pages/kit/system'
import { useStore } from '#pages/model/workspaces'
import { UNSAVED_FILES_EVENT } from '#shared/window/shell'
import { isEdited, useFiles } from './documents.ts'

const drafts = () => Object.values(useFiles.getState().docs).filter(isEdited)

/** Closing the last window gives the drafts up: while there are any, the user is asked first. */
export function guardDrafts(): () => void {
  // The windows of single workspaces close with the main one, and may have drafts too.
  const letGo = holdWindow(() => drafts().length > 0 || useStore.getState().poppedOut.length > 0)
  const tell = (event: Event) => {
    const { detail } = event as CustomEvent<string[]>
    detail.push(...drafts().map(({ path }) => path))
  }
  addEventListener(UNSAVED_FILES_EVENT, tell)
  return () => {
    letGo()
    removeEventListener(UNSAVED_FILES_EVENT, tell)
  }
}
