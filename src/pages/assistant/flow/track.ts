// One packet on its way, drawn straight into its elements: nothing of the page renders for a frame.

import { reduceMotion } from '#pages/kit/ui'
import { birthPane } from './birth.ts'
import { arc, bez, type Curve, easeInOut, easeOut, type Point, section } from './curve.ts'
import { flashPane } from './flash.ts'
import { curve, follow, type Landing, originPoint, parameterAt, targetPoint } from './geometry.ts'
import { type FlowMoment, type FlowPacket, flowPhase } from './packets.ts'
import { TARGET_WAIT_MS } from './targets.ts'

const SPAWN_FLY_MS = 800
const DASH = 16
/**
 * A line is drawn in so many pieces. A change of one draws anew whatever lies in its box, and the box of a whole line may
 * be as large as the window.
 */
export const PIECES = 8
/** The dashes of a waiting line advance by so many pixels: each step draws the whole line anew. */
const MARCH = 2
/** Panes seldom move. Finding them in each frame would cost more than drawing. */
const MEASURE_MS = 100

export interface Elements {
  capsule: HTMLElement
  line: SVGGElement
  /** Of the line, from the origin on. */
  pieces: readonly SVGPathElement[]
  glows: readonly SVGPathElement[]
  ripple: SVGCircleElement
  gradient: SVGLinearGradientElement
  frame?: SVGRectElement
}

/** Measured for all packets before any is drawn: else each frame would lay the page out several times. */
export interface Measure {
  packet: FlowPacket
  moment: FlowMoment
  landing?: Landing
  clock: number
}

export const isMoving = ({ moment: { phase } }: Measure): boolean => phase === 'fly' || phase === 'land'

interface Way {
  points: Curve
  /** The table of its length. */
  lengths: readonly number[]
}
const wayOf = (points: Curve): Way => ({ points, lengths: arc(points) })
const isSame = (a: Point, b: Point) => a.x === b.x && a.y === b.y

/** A curve or gradient that is set again is computed and drawn again, even when it is the same. */
const attributes = (element: Element, values: Readonly<Record<string, string | number>>) => {
  for (const [name, value] of Object.entries(values)) {
    if (element.getAttribute(name) !== String(value)) element.setAttribute(name, String(value))
  }
}
const opacity = (element: HTMLElement | SVGElement, value: number) => {
  element.style.opacity = String(value)
}

/** Shows a piece between two shares of its length. */
function dashOf(from: number, to: number, length: number) {
  const [start, end] = [Math.max(0, from), Math.min(1, to)]
  if (start === 0 && end === 1) return { 'stroke-dasharray': 'none', 'stroke-dashoffset': 0 }
  const shown = Math.max(0, end - start) * length
  return { 'stroke-dasharray': `${shown} ${2 * length}`, 'stroke-dashoffset': shown && -start * length }
}

const marched = (clock: number) => Math.floor(((clock / 22) % DASH) / MARCH) * MARCH

export function createTrack(elements: Elements) {
  const { capsule, line, pieces, glows, ripple, gradient, frame } = elements
  /** How long the packet was held back because its target was missing. */
  let delay = 0
  let last = 0
  let flashed = false
  let born = false
  let from: Point | undefined
  let to: Point | undefined
  let way: Way | undefined
  /** The way that the pieces show. */
  let drawn: Way | undefined
  let places: { at: number; origin: Point; landing?: Landing } | undefined

  function hide() {
    for (const element of [capsule, ripple, frame]) if (element) opacity(element, 0)
    attributes(line, { 'stroke-opacity': 0 })
  }
  function place(point: Point, scale = 1) {
    capsule.style.transform = `translate(${point.x}px, ${point.y}px) translate(-50%, -50%) scale(${scale})`
  }

  function drawArrival({ kind }: FlowPacket, progress: number, target: Point, box?: DOMRect) {
    const q = easeOut(progress)
    attributes(ripple, { cx: target.x, cy: target.y, r: kind === 'spawn' ? 14 + 70 * q : 8 + 44 * q })
    opacity(ripple, 0.6 * (1 - q))
    if (!frame || !box) return
    const [width, height] = [Math.max(0, box.width - 2), Math.max(0, box.height - 2)]
    attributes(frame, { x: box.left + 1, y: box.top + 1, width, height })
    frame.style.strokeDashoffset = String(1 - Math.min(1, 1.6 * progress))
    opacity(frame, progress < 0.6 ? 1 : (1 - progress) / 0.4)
  }

  /** Draws the part of the way between two shares of its length; `march` moves the dashes of a waiting line. */
  function drawLine(way: Way, [start, end]: [number, number], strength: number, march?: number) {
    if (drawn !== way) layOut(way)
    const length = way.lengths.at(-1)! / PIECES
    for (const [place, piece] of pieces.entries()) {
      const shown = dashOf(start * PIECES - place, end * PIECES - place, length)
      attributes(glows[place]!, shown)
      const dashes = { 'stroke-dasharray': '7 9', 'stroke-dashoffset': place * length - (march ?? 0) }
      attributes(piece, march === undefined ? shown : dashes)
    }
    attributes(line, { 'stroke-opacity': strength })
  }
  function layOut(way: Way) {
    drawn = way
    const { points, lengths } = way
    for (const [place, piece] of pieces.entries()) {
      const ends = [place, place + 1].map((end) => parameterAt(lengths, end / PIECES)) as [number, number]
      const [o, c1, c2, t] = section(points, ...ends)
      const d = `M${o.x} ${o.y}C${c1.x} ${c1.y} ${c2.x} ${c2.y} ${t.x} ${t.y}`
      for (const path of [piece, glows[place]!]) attributes(path, { d })
    }
    const [o, , , t] = points
    attributes(gradient, { x1: o.x, y1: o.y, x2: t.x, y2: t.y })
  }

  return {
    delay: () => delay,

    measure(packet: FlowPacket, now: number): Measure {
      const step = last ? now - last : 0
      last = now
      if (!places || now - places.at >= MEASURE_MS) {
        const landing = targetPoint(packet, capsule.offsetWidth || undefined)
        places = { at: now, origin: originPoint(packet.origin), landing }
      }
      const { origin, landing } = places
      let moment = flowPhase(packet, now - delay)
      if (!landing && (moment.phase === 'fly' || moment.phase === 'pending') && delay < TARGET_WAIT_MS) {
        if (moment.phase === 'fly') delay += step
        moment = { phase: 'pending', progress: 0 }
      }
      from = follow(from, origin)
      if (landing) to = follow(to, landing.point)
      return { packet, moment, landing, clock: now - delay }
    },

    /** Without `lines` only the capsule moves. */
    draw({ packet, moment: { phase, progress }, landing, clock }: Measure, lines: boolean) {
      const pane = landing?.pane
      if (packet.kind === 'spawn' && pane && !born && (phase === 'pending' || phase === 'fly')) {
        born = true
        birthPane(pane.element, Math.max(0, packet.startAt + SPAWN_FLY_MS - clock))
      }
      if (phase === 'land' && !flashed) {
        flashed = true
        if (pane && packet.ok) flashPane(pane.element, packet.kind)
      }
      if (phase === 'pending' || phase === 'gone' || !from || !to || reduceMotion()) return hide()

      if (!way || !isSame(way.points[0], from) || !isSame(way.points[3], to)) way = wayOf(curve(from, to))
      capsule.toggleAttribute('data-waits', phase === 'wait')
      if (phase === 'fly') {
        const flown = easeInOut(progress)
        if (lines) drawLine(way, [0, flown], 1)
        place(bez(way.points, parameterAt(way.lengths, flown)))
        opacity(capsule, Math.min(1, 6 * progress))
      } else if (phase === 'wait') {
        if (lines) drawLine(way, [0, 1], 0.85, marched(clock))
        place(to)
        opacity(capsule, 1)
      } else {
        const landed = easeOut(progress)
        place({ x: to.x, y: to.y + (packet.kind === 'spawn' ? 0 : 8 * landed) }, 1 - 0.7 * landed)
        opacity(capsule, 1 - landed)
        if (!lines) return
        drawLine(way, [landed, 1], 1 - landed)
        if (packet.ok) drawArrival(packet, progress, to, pane?.box)
      }
    },
  }
}

export type Track = ReturnType<typeof createTrack>
