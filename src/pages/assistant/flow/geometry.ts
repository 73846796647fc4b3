import { useStore } from '#pages/model/workspaces'
import { clamp } from '#shared/base'
import { type Curve, lerp, type Point } from './curve.ts'
import type { FlowPacket } from './packets.ts'
import { center, inputLine, paneElement, visible } from './targets.ts'

const CAPSULE_WIDTH = 220
const INSET = 16
const ROW_INSET = 22

const visiblePoint = (elements: Iterable<Element>): Point | undefined => {
  const found = [...elements].find(visible)
  return found && center(found.getBoundingClientRect())
}

/** Where packets of that origin start; the bottom of the window when nothing of the agent is on screen. */
export function originPoint(key: string): Point {
  const named = document.querySelectorAll(`[data-yelt-origin="${CSS.escape(key)}"]`)
  return (
    visiblePoint(named) ??
    visiblePoint(document.querySelectorAll('[data-yelt-origin]')) ??
    visiblePoint(document.querySelectorAll('.yelt-title-orb')) ?? { x: innerWidth / 2, y: innerHeight - 40 }
  )
}

export interface Landing {
  point: Point
  /** Absent when the pane is not on screen, and its workspace stands for it. */
  pane?: { element: HTMLElement; box: DOMRect }
}

export function targetPoint({ kind, paneId, workspaceId }: FlowPacket, capsule = CAPSULE_WIDTH): Landing | undefined {
  const element = paneElement(paneId)
  if (element) {
    const box = element.getBoundingClientRect()
    const middle = center(box)
    const x = Math.min(box.left + INSET + capsule / 2, middle.x)
    return { point: kind === 'spawn' ? middle : { x, y: inputLine(element, box) }, pane: { element, box } }
  }
  const { workspaces } = useStore.getState()
  const place = workspaceId ?? workspaces.find(({ panes }) => panes.some(({ id }) => id === paneId))?.id
  const row = place && document.querySelector(`[data-ws-id="${CSS.escape(place)}"]`)
  if (!row || !visible(row)) return
  const box = row.getBoundingClientRect()
  return { point: { x: box.left + ROW_INSET, y: center(box).y } }
}

/** From o to t in a bow that rises over what lies between. */
export function curve(o: Point, t: Point): Curve {
  const [dx, dist] = [t.x - o.x, Math.hypot(t.x - o.x, t.y - o.y)]
  const lift = clamp(0.45 * dist, 90, 300)
  const side = dx >= 0 ? 1 : -1
  const bow = Math.max(0, Math.min(140, 0.22 * dist) - Math.abs(dx) / 2)
  const first =
    o.y > t.y - 40 ? { x: o.x + dx / 5 + side * bow, y: o.y - lift } : { x: o.x + side * bow, y: o.y + lift / 2 }
  const second = { x: t.x - 0.15 * dx + side * 0.7 * bow, y: Math.max(12, t.y - 0.7 * lift) }
  return [o, first, second, t]
}

/** The curve's parameter at a fraction of its length; `lengths` is its table. */
export function parameterAt(lengths: readonly number[], fraction: number): number {
  const wanted = clamp(fraction, 0, 1) * lengths.at(-1)!
  const steps = lengths.length - 1
  const found = lengths.findIndex((length, i) => i > 0 && length >= wanted)
  const end = found < 0 ? steps : found
  const [from, to] = [lengths[end - 1]!, lengths[end]!]
  return (end - 1 + (wanted - from) / (to - from || 1)) / steps
}

/** Part of the way towards the new measure, so that a moving pane is followed smoothly; the last half pixel at once. */
export const follow = (before: Point | undefined, now: Point): Point =>
  before && Math.hypot(now.x - before.x, now.y - before.y) > 0.5 ? lerp(before, now, 0.3) : now
