import { useCallback, useEffect, useState } from 'react'
import { dropBrowserState } from '#pages/model/browser'
import type { Pane } from '#shared/window/state'
import { refreshProfiles } from './profiles.tsx'

/** A window may hold a pane twice, in its workspace and on the main canvas; it lets go with the last of them. */
const mounted = new Set<{ id: string }>()

/** Holds the main process's pane for this window. Answers what takes its page back from another window. */
export function useAttach({ id, browser }: Pane): () => void {
  // Later lists are the main process's own, on their way to the disk.
  const [saved] = useState({ tabs: browser?.tabs ?? [], activeIndex: browser?.activeIndex ?? 0 })
  const profileId = browser?.profileId
  const attach = useCallback(
    () => yelto.browserAttach(id, { ...saved, ...(profileId && { profileId }) }),
    [id, saved, profileId],
  )

  useEffect(() => {
    const mount = { id }
    const detach = () => yelto.browserDetach(id)
    mounted.add(mount)
    addEventListener('pagehide', detach)
    return () => {
      removeEventListener('pagehide', detach)
      mounted.delete(mount)
      if ([...mounted].some((other) => other.id === id)) return
      detach()
      dropBrowserState(id)
    }
  }, [id])
  // Another profile lets go of nothing: a page that loads out of sight is not asked for its login.
  useEffect(() => {
    attach()
    refreshProfiles()
  }, [attach])

  return attach
}
