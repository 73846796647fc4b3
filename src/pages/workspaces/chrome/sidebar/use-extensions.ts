import { useEffect, useState } from 'react'

export interface InstalledExtension {
  manifest: { id: string; name: string; pages?: { id: string; title: string }[] }
  enabled: boolean
}

/** The installed extensions; the list follows their changes while the view lives. */
export function useExtensions(): readonly InstalledExtension[] {
  const [extensions, setExtensions] = useState<readonly InstalledExtension[]>([])
  useEffect(() => {
    let gone = false
    async function load() {
      try {
        const answer = await globalThis.yelto?.extensionsControl?.('list')
        const list = (answer as { extensions?: InstalledExtension[] } | undefined)?.extensions
        if (!gone && list) setExtensions(list)
      } catch {
        // The list stays as it was until the next change.
      }
    }
    void load()
    const unsubscribe = globalThis.yelto?.onExtensionsChanged?.(load)
    return () => {
      gone = true
      unsubscribe?.()
    }
  }, [])
  return extensions
}
