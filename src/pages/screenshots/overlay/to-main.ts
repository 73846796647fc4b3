import type { Box } from '#shared/screenshots'
import { ownMasks, type ShotLayer } from '../marks/layers.ts'
import { getShot, setShot, toDesktop } from './store.ts'

const TOUCH_THROTTLE_MS = 1000
let touchedAt = Number.NEGATIVE_INFINITY

/** The user is there: a session without a sign of him ends by itself. */
export function touch(): void {
  const { arm } = getShot()
  const now = performance.now()
  if (!arm || now - touchedAt < TOUCH_THROTTLE_MS) return
  touchedAt = now
  void yelto.shotTouch({ sessionId: arm.sessionId })
}

/** Changes the selection here and, with what is covered, in the overlays of the other displays. */
export function pushSel(sel: Box | undefined): void {
  const { arm, layers } = getShot()
  setShot({ sel, mirrored: false })
  const masks = ownMasks(layers).map(({ x, y, w, h }) => toDesktop({ x, y, w, h }))
  if (arm) void yelto.shotSetSel({ sessionId: arm.sessionId, sel: sel ? toDesktop(sel) : null, masks })
}

export function setDragging(dragging: boolean): void {
  const { arm } = getShot()
  setShot({ dragging })
  if (arm) void yelto.shotSetDragging({ sessionId: arm.sessionId, dragging })
}

export function setLayers(layers: readonly ShotLayer[]): void {
  setShot({ layers })
  touch()
}

export const cancel = (): void => void yelto.shotCancel()
