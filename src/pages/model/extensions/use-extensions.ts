import { useEffect, useState } from 'react'
import type { InstalledExtension } from '#shared/library'

/** The installed extensions; the list follows their changes while the view lives. */
export function useExtensions(): readonly InstalledExtension[] {
  const [extensions, setExtensions] = useState<readonly InstalledExtension[]>([])
  useEffect(() => {
    let gone = false
    async function load() {
      try {
        const answer = await yelto.extensionsControl?.('list')
        const list = answer?.extensions
        if (!gone && list) setExtensions(list)
      } catch {
        // The list stays as it was until the next change.
      }
    }
    void load()
    const unsubscribe = yelto.onExtensionsChanged?.(load)
    return () => {
      gone = true
      unsubscribe?.()
    }
  }, [])
  return extensions
}
