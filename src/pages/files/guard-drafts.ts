import { isEdited, useFiles } from './documents.ts'

/** Drafts live no longer than the page: while there are any, the user is asked before he closes the window. */
export function guardDrafts(): () => void {
  const ask = (event: Event) => {
    if (Object.values(useFiles.getState().docs).some(isEdited)) event.preventDefault()
  }
  const end = () => removeEventListener('beforeunload', ask)
  addEventListener('beforeunload', ask)
  // The application sends it ahead when it closes the window itself.
  addEventListener('pagehide', end)
  return end
}
