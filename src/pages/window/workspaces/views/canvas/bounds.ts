import { useCallback, useState } from 'react'
import { type AreaBounds, boundsOf, rememberAreaBounds, usable } from '#pages/model/layout'

/** Follows the size of a canvas: attach the first value to its element. */
export function useCanvasBounds(workspaceId?: string) {
  const [bounds, setBounds] = useState<AreaBounds>()
  const attach = useCallback(
    (element: HTMLElement | null) => {
      if (!element) return
      const measure = (): void => {
        const size = boundsOf(element)
        // A hidden canvas has no size, but its windows keep the one they had.
        if (!usable(size)) return
        if (workspaceId) rememberAreaBounds(workspaceId, size)
        setBounds((last) => (last?.width === size.width && last.height === size.height ? last : size))
      }
      const sizes = new ResizeObserver(measure)
      sizes.observe(element)
      measure()
      return () => sizes.disconnect()
    },
    [workspaceId],
  )
  return [attach, bounds] as const
}
