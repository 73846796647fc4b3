import { connectX, type XDisplay } from '../protocol/x11.ts'
import type { Display, Rect } from '../types.ts'

const QUERY_VERSION = 0
const GET_MONITORS = 42
const MONITORS_AT = 32
const MONITOR_BYTES = 24
const ORDINARY_DPI = 96

const intersection = (a: Rect, b: Rect): Rect => {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  return {
    x,
    y,
    width: Math.min(a.x + a.width, b.x + b.width) - x,
    height: Math.min(a.y + a.height, b.y + b.height) - y,
  }
}

/** In device pixels. */
export async function readMonitors(x: XDisplay): Promise<{ primary: boolean; bounds: Rect }[]> {
  const whole = [{ primary: true, bounds: { x: 0, y: 0, ...x.size } }]
  // The server tells of monitors only those who ask for its version first.
  if (!(await x.extension('RANDR', QUERY_VERSION, [1, 5]))) return whole
  const reply = await x.extension('RANDR', GET_MONITORS, [x.root, 1])
  const found: typeof whole = []
  for (let at = MONITORS_AT, left = reply?.readUInt32LE(12) ?? 0; reply && left > 0; left--) {
    const [left16, top16] = [reply.readInt16LE(at + 8), reply.readInt16LE(at + 10)]
    const bounds = { x: left16, y: top16, width: reply.readUInt16LE(at + 12), height: reply.readUInt16LE(at + 14) }
    found.push({ primary: reply[at + 4] === 1, bounds })
    at += MONITOR_BYTES + reply.readUInt16LE(at + 6) * 4
  }
  return found.length > 0 ? found : whole
}

/** The scale factor, from the Xft.dpi resource. */
async function scaleFactor(x: XDisplay): Promise<number> {
  const resources = (await x.property(x.root, 'RESOURCE_MANAGER')).toString('latin1')
  const dpi = Number(/^Xft\.dpi:\s*([\d.]+)/m.exec(resources)?.[1])
  return dpi ? dpi / ORDINARY_DPI : 1
}

/** The screens as the X server knows them: the browser tells of them only when a window is open. */
export async function readScreens(): Promise<Display[]> {
  const x = await connectX()
  try {
    const [found, area, scale] = await Promise.all([
      readMonitors(x),
      x.property(x.root, '_NET_WORKAREA'),
      scaleFactor(x),
    ])
    const free: Rect =
      area.length >= 16
        ? {
            x: area.readUInt32LE(0),
            y: area.readUInt32LE(4),
            width: area.readUInt32LE(8),
            height: area.readUInt32LE(12),
          }
        : { x: 0, y: 0, ...x.size }
    const inPoints = ({ x: left, y: top, width, height }: Rect): Rect => ({
      x: Math.round(left / scale),
      y: Math.round(top / scale),
      width: Math.round(width / scale),
      height: Math.round(height / scale),
    })
    return found.map(({ primary, bounds }, index) => ({
      id: index,
      bounds: inPoints(bounds),
      workArea: inPoints(intersection(bounds, free)),
      scaleFactor: scale,
      primary: primary || (found.every((other) => !other.primary) && index === 0),
    }))
  } finally {
    x.close()
  }
}
