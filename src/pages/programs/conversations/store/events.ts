import { useStore } from '#pages/model/workspaces'
import type { BridgeProgress } from '#shared/programs/conversations'
import { providerOfPane } from '#shared/programs/sessions'
import { invalidateSessions } from './lists.ts'
import { noteLink, useSessionStore } from './store.ts'

/** A full bar stays so long that it is seen. */
const PROGRESS_STAYS_MS = 1500

function noteProgress(progress: BridgeProgress): void {
  const { getState, setState } = useSessionStore
  setState({ progress })
  if (progress.total === 0 || progress.done < progress.total) return
  setTimeout(() => getState().progress === progress && setState({ progress: undefined }), PROGRESS_STAYS_MS)
}

/** Follows the main process, and keeps the links of the panes' conversations at hand: a pane's menu can't wait. */
export function watchSessions(): () => void {
  const asked = new Set<string>()

  function fetchPaneLinks(): void {
    for (const pane of useStore.getState().workspaces.flatMap(({ archived, panes }) => (archived ? [] : panes))) {
      const { conversationId } = pane
      if (!conversationId || asked.has(conversationId) || !providerOfPane(pane)) continue
      asked.add(conversationId)
      // When this fails, the next change of the conversation brings the link.
      yelto.sessionLinks(conversationId).then(noteLink, () => {})
    }
  }

  function readAgain(): void {
    useSessionStore.setState({ links: {} })
    invalidateSessions(true)
    asked.clear()
    fetchPaneLinks()
  }

  fetchPaneLinks()
  const ends = [
    yelto.onSessionChanged((link) => (link ? noteLink(link) : readAgain())),
    yelto.onSessionProgress(noteProgress),
    useStore.subscribe((now, before) => now.workspaces !== before.workspaces && fetchPaneLinks()),
  ]
  return () => {
    for (const end of ends) end?.()
  }
}
