import { clamp } from '#shared/base'
import type { Box, Point, Scale } from '#shared/screenshots'
import { isPin, type PinLayer, type ShotLayer } from './layers.ts'

export const BADGE_D = 28
export const BADGE_FILL = '#ff3b30'
export const DEFAULT_STROKE = '#ff3b30'
export const MASK_FILL = '#101014'

const BADGE_GAP = 6
const BADGE_FONT = Math.round(BADGE_D * 0.62)
const LINE_WIDTH = 3
const LABEL_FILL = 'rgba(16,16,20,.78)'
const LABEL_SIZE = 16
const FONTS = "'Segoe UI', system-ui, sans-serif"

/** Where a pin's badge stands, always whole within the picture, and the point that a line leads to. */
export function badgeCenter(
  { x, y, target }: Pick<PinLayer, 'x' | 'y' | 'target'>,
  { sx, sy }: Scale,
  cropW: number,
  cropH: number,
): Point & { leadTo?: Point } {
  const r = BADGE_D / 2
  const inside = (point: Point): Point => ({ x: clamp(point.x, r, cropW - r), y: clamp(point.y, r, cropH - r) })
  if (!target) return inside({ x: x * sx, y: y * sy })
  const leadTo = { x: target.x * sx, y: target.y * sy }
  return { ...inside({ x: leadTo.x - r - BADGE_GAP, y: leadTo.y - r - BADGE_GAP }), leadTo }
}

function drawArrow(ctx: CanvasRenderingContext2D, from: Point, to: Point, color: string, width: number): void {
  const angle = Math.atan2(to.y - from.y, to.x - from.x)
  const head = Math.max(8, 4 * width)
  ctx.strokeStyle = color
  ctx.fillStyle = color
  ctx.lineWidth = width
  ctx.lineCap = 'round'
  ctx.beginPath()
  ctx.moveTo(from.x, from.y)
  ctx.lineTo(to.x, to.y)
  ctx.stroke()
  ctx.beginPath()
  ctx.moveTo(to.x, to.y)
  for (const side of [-1, 1]) {
    const corner = angle + (side * Math.PI) / 7
    ctx.lineTo(to.x - head * Math.cos(corner), to.y - head * Math.sin(corner))
  }
  ctx.closePath()
  ctx.fill()
}

function drawPixelate(ctx: CanvasRenderingContext2D, x: number, y: number, w: number, h: number): void {
  const block = Math.max(6, Math.round(Math.min(w, h) / 8))
  const { data } = ctx.getImageData(x, y, w, h)
  const middle = (at: number, length: number) => at + Math.min(block >> 1, length - at - 1)
  for (let by = 0; by < h; by += block) {
    for (let bx = 0; bx < w; bx += block) {
      const at = (middle(by, h) * w + middle(bx, w)) * 4
      ctx.fillStyle = `rgb(${data[at]}, ${data[at + 1]}, ${data[at + 2]})`
      ctx.fillRect(x + bx, y + by, Math.min(block, w - bx), Math.min(block, h - by))
    }
  }
}

function drawPin(ctx: CanvasRenderingContext2D, pin: PinLayer, scale: Scale, cropW: number, cropH: number) {
  const { x, y, leadTo } = badgeCenter(pin, scale, cropW, cropH)
  if (leadTo) {
    ctx.strokeStyle = BADGE_FILL
    ctx.lineWidth = 1
    ctx.beginPath()
    ctx.moveTo(x, y)
    ctx.lineTo(leadTo.x, leadTo.y)
    ctx.stroke()
  }
  ctx.beginPath()
  ctx.arc(x, y, BADGE_D / 2, 0, 2 * Math.PI)
  ctx.fillStyle = BADGE_FILL
  ctx.fill()
  ctx.strokeStyle = '#ffffff'
  ctx.lineWidth = 2
  ctx.stroke()
  ctx.save()
  ctx.fillStyle = '#ffffff'
  ctx.font = `700 ${BADGE_FONT}px ${FONTS}`
  ctx.textAlign = 'center'
  ctx.textBaseline = 'middle'
  ctx.fillText(String(pin.n), x, y + 1)
  ctx.restore()
}

/** Paints the marks into the picture: masks under all others, badges over them. `scale`: picture pixels for one unit. */
export function paintLayers(
  ctx: CanvasRenderingContext2D,
  layers: readonly ShotLayer[],
  scale: Scale,
  cropW: number,
  cropH: number,
): void {
  const { sx, sy } = scale
  const at = ({ x, y }: Point): Point => ({ x: x * sx, y: y * sy })
  const edges = ({ x, y, w, h }: Box): Box => ({ x: x * sx, y: y * sy, w: w * sx, h: h * sy })

  for (const layer of layers) {
    if (layer.kind !== 'mask') continue
    const box = edges(layer)
    // Outwards: no pixel that is covered in part shows through.
    const [x, y] = [Math.floor(box.x), Math.floor(box.y)]
    const [w, h] = [Math.max(1, Math.ceil(box.x + box.w) - x), Math.max(1, Math.ceil(box.y + box.h) - y)]
    if (layer.mode === 'pixelate') drawPixelate(ctx, x, y, w, h)
    else {
      ctx.fillStyle = MASK_FILL
      ctx.fillRect(x, y, w, h)
    }
  }

  for (const layer of layers) {
    if (layer.kind === 'rect') {
      const { x, y, w, h } = edges(layer)
      ctx.strokeStyle = layer.color ?? DEFAULT_STROKE
      ctx.lineWidth = layer.width ?? LINE_WIDTH
      ctx.strokeRect(x, y, w, h)
    } else if (layer.kind === 'arrow') {
      drawArrow(ctx, at(layer.from), at(layer.to), layer.color ?? DEFAULT_STROKE, layer.width ?? LINE_WIDTH)
    } else if (layer.kind === 'text') {
      const { x, y } = at(layer)
      const size = (layer.size ?? LABEL_SIZE) * sy
      ctx.font = `600 ${size}px ${FONTS}`
      ctx.textBaseline = 'top'
      ctx.fillStyle = LABEL_FILL
      ctx.fillRect(x - 4, y - 3, ctx.measureText(layer.text).width + 8, size + 6)
      ctx.fillStyle = layer.color ?? '#ffffff'
      ctx.fillText(layer.text, x, y)
    }
  }

  for (const pin of layers.filter(isPin)) drawPin(ctx, pin, scale, cropW, cropH)
}
