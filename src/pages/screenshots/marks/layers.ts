import type { Box, Point, Scale } from '#shared/screenshots'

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

/** A mark on a screenshot, measured from the corner of the selection. */
export type ShotLayer = PinLayer | ArrowLayer | RectLayer | MaskLayer | TextLayer

let made = 0

export const nextId = (): string => `l${Date.now().toString(36)}-${made++}`

export const isPin = (layer: ShotLayer): layer is PinLayer => layer.kind === 'pin'

export const isAuto = (layer: ShotLayer): boolean => layer.kind === 'mask' && layer.auto === true

/** Pins count 1, 2, 3 in the order in which they were made. */
export function renumbered(layers: readonly ShotLayer[]): ShotLayer[] {
  let n = 0
  return layers.map((layer) => (isPin(layer) ? { ...layer, n: ++n } : layer))
}

/** The layers in the pixels of the picture. */
export function layersToFrame(layers: readonly ShotLayer[], { sx, sy }: Scale): ShotLayer[] {
  const point = ({ x, y }: Point): Point => ({ x: Math.round(x * sx), y: Math.round(y * sy) })
  const box = ({ x, y, w, h }: Box): Box => ({ ...point({ x, y }), w: Math.round(w * sx), h: Math.round(h * sy) })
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
