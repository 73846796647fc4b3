import type { RefObject } from 'react'
import { boundsOf, computeRects, GRID_GAP, movePane } from '#pages/model/layout'
import type { LayoutNode } from '#shared/window/state'
import { useLanding } from '../drag/landing.ts'

interface LandingMarkProps {
  area: RefObject<HTMLElement | null>
  workspaceId: string
  tree: LayoutNode
}

/** Marks the place that a dragged pane gets when it is let go now. */
export function LandingMark({ area, workspaceId, tree }: LandingMarkProps) {
  const landing = useLanding((store) => (store.landing?.workspaceId === workspaceId ? store.landing : undefined))
  const size = landing && boundsOf(area.current)
  if (!size) return null
  const { paneId, target, place } = landing
  const { panes } = computeRects(movePane(tree, paneId, target, place), size.width, size.height, GRID_GAP)
  const own = panes.find((pane) => pane.paneId === paneId)
  return own && <div className="split-landing" style={{ left: own.x, top: own.y, width: own.w, height: own.h }} />
}
