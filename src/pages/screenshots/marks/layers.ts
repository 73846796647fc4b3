import type { Box, Point, Scale } from '#shared/screenshots'
import { shifted } from '../selection.ts'

interface Layer {
  id: string
}

interface Stroke {
  color?: string
  width?: number
}

export interface PinLayer extends Layer, Point {
  kind: 'pin'
  /** The number on its badge. */
  n: number
  note: string
  /** A frame around the place that the pin speaks of. */
  target?: Box
}

export interface ArrowLayer extends Layer, Stroke {
  kind: 'arrow'
  from: Point
  to: Point
}

export interface RectLayer extends Layer, Stroke, Box {
  kind: 'rect'
}

export interface MaskLayer extends Layer, Box {
  kind: 'mask'
  mode: 'solid' | 'pixelate'
  /** Placed over a secret that was recognised; the reason is the secret's kind. */
  auto?: true
  reason?: string
}

export interface TextLayer extends Layer, Point {
  kind: 'text'
  text: string
  size?: number
  color?: string
}

/**
 * A mark on a screenshot. While it is edited its places are those of the overlay's display, so that what it covers or
 * points at stays the same when the selection moves.
 */
export type ShotLayer = PinLayer | ArrowLayer | RectLayer | MaskLayer | TextLayer

let made = 0

export const nextId = (): string => `l${Date.now().toString(36)}-${made++}`

export const isPin = (layer: ShotLayer): layer is PinLayer => layer.kind === 'pin'

export const isMask = (layer: ShotLayer): layer is MaskLayer => layer.kind === 'mask'

export const isAuto = (layer: ShotLayer): boolean => isMask(layer) && layer.auto === true

/** What the user has covered himself. */
export const ownMasks = (layers: readonly ShotLayer[]): MaskLayer[] =>
  layers.filter(isMask).filter((layer) => !isAuto(layer))

/** Pins count 1, 2, 3 in the order in which they were made. */
export function renumbered(layers: readonly ShotLayer[]): ShotLayer[] {
  let n = 0
  return layers.map((layer) => (isPin(layer) ? { ...layer, n: ++n } : layer))
}

function placed(layers: readonly ShotLayer[], point: (at: Point) => Point, box: (at: Box) => Box): ShotLayer[] {
  return layers.map((layer): ShotLayer => {
    switch (layer.kind) {
      case 'pin':
        return { ...layer, ...point(layer), ...(layer.target && { target: box(layer.target) }) }
      case 'arrow':
        return { ...layer, from: point(layer.from), to: point(layer.to) }
      case 'rect':
      case 'mask':
        return { ...layer, ...box(layer) }
      case 'text':
        return { ...layer, ...point(layer) }
      default:
        return layer
    }
  })
}

/** The layers of a display, measured from the corner of the selection. */
export const layersIn = (sel: Point, layers: readonly ShotLayer[]): ShotLayer[] =>
  placed(
    layers,
    ({ x, y }) => ({ x: x - sel.x, y: y - sel.y }),
    (box) => shifted(box, sel, -1),
  )

/** The layers of a selection in the pixels of its picture. */
export function layersToFrame(layers: readonly ShotLayer[], { sx, sy }: Scale): ShotLayer[] {
  const point = ({ x, y }: Point): Point => ({ x: Math.round(x * sx), y: Math.round(y * sy) })
  return placed(layers, point, ({ x, y, w, h }) => ({
    ...point({ x, y }),
    w: Math.round(w * sx),
    h: Math.round(h * sy),
  }))
}
