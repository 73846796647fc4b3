import { type RefObject, useEffect, useState } from 'react'
import { areaCovers, useOverlayStore } from '#pages/kit/ui'
import { usePaneInteracting } from '#pages/model/browser'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { browserCoveredByPane, hasArea, visibleHoleBox } from './measure.ts'

/** The report goes out also while the page draws no frames. */
const NO_FRAME_MS = 120

/** What may move a hole without changing its size. */
const LAYOUT_FIELDS = [
  ...(['workspaces', 'activeWorkspaceId', 'screen', 'poppedOut'] as const),
  ...(['mainCanvas', 'mainCanvasLayout', 'mainCanvasLayoutMode', 'mainCanvasAuto', 'mainCanvasAutoLayout'] as const),
]

/** Calls `report` at most once a frame after anything that may have moved the hole, or on every frame. */
function watchPlace(hole: Element, report: () => void, everyFrame: boolean): () => void {
  let pending: { frame: number; timer: ReturnType<typeof setTimeout> } | undefined
  function cancel() {
    if (pending) cancelAnimationFrame(pending.frame)
    clearTimeout(pending?.timer)
    pending = undefined
  }
  function run() {
    cancel()
    report()
    if (everyFrame) scheduleBounds()
  }
  function scheduleBounds() {
    pending ??= { frame: requestAnimationFrame(run), timer: setTimeout(run, NO_FRAME_MS) }
  }
  function whenAround({ target }: Event) {
    if (target instanceof Node && target.contains(hole)) scheduleBounds()
  }

  const listening = new AbortController()
  const options = { capture: true, passive: true, signal: listening.signal }
  addEventListener('resize', scheduleBounds, options)
  for (const type of ['scroll', 'animationend']) addEventListener(type, whenAround, options)
  const sizes = new ResizeObserver(scheduleBounds)
  sizes.observe(hole)
  const ends = [
    useStore.subscribe((now, before) => LAYOUT_FIELDS.some((name) => now[name] !== before[name]) && scheduleBounds()),
    useSettingsStore.subscribe(scheduleBounds),
    useOverlayStore.subscribe(scheduleBounds),
  ]
  scheduleBounds()
  return () => {
    listening.abort()
    sizes.disconnect()
    for (const end of ends) end()
    cancel()
  }
}

/** Tells the main process where the web page belongs while the pane is `inSight`, and finds what lies over that place. */
export function useBounds(
  paneId: string,
  holeRef: RefObject<HTMLElement | null>,
  { inSight, fullscreen }: { inSight: boolean; fullscreen: boolean },
) {
  const [coveredByPane, setCoveredByPane] = useState(false)
  const [coveredByArea, setCoveredByArea] = useState(false)
  const interacting = usePaneInteracting()

  useEffect(() => {
    const hole = holeRef.current
    if (!hole || !inSight) return
    const pushBounds = () => {
      const box = fullscreen ? hole.getBoundingClientRect() : visibleHoleBox(hole)
      setCoveredByPane(!fullscreen && browserCoveredByPane(hole))
      setCoveredByArea(!fullscreen && hasArea(box) && areaCovers(box))
      if (!hasArea(box) && hole.getClientRects().length === 0) return
      const { left, top, right, bottom } = box
      const { round } = Math
      yelto.browserSetBounds(paneId, {
        x: round(left),
        y: round(top),
        width: round(right - left),
        height: round(bottom - top),
      })
    }
    return watchPlace(hole, pushBounds, interacting)
  }, [paneId, holeRef, inSight, fullscreen, interacting])

  return { coveredByPane, coveredByArea }
}
