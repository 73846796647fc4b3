import { startTransition, useCallback, useEffect, useState } from 'react'
import type { CatalogResult } from '#shared/library/items'
import { BUILT_IN, loadCatalog } from './load.ts'

/** The catalog on screen, which follows that of the main process. */
export function useCatalog() {
  const [result, setResult] = useState(BUILT_IN)
  const [loading, setLoading] = useState(true)

  // A big one takes a moment to sort and to draw; a key pressed meanwhile goes first.
  const show = useCallback(
    (loaded: CatalogResult) =>
      startTransition(() => {
        setResult(loaded)
        setLoading(false)
      }),
    [],
  )
  useEffect(() => {
    let shown = true
    const load = async () => {
      const loaded = await loadCatalog()
      if (shown) show(loaded)
    }
    void load()
    const end = yelto.onCatalogChanged(load)
    return () => {
      shown = false
      end?.()
    }
  }, [show])

  const refresh = useCallback(async () => show(await loadCatalog(true)), [show])
  return { result, loading, refresh }
}
