import { connectX, type XDisplay, XRequest } from '../protocol/x11.ts'
import type { Display, Rect, ScreenPicture } from '../types.ts'
import { readMonitors } from './x11-screens.ts'

const WHOLE_PIXELS = 2
const ALL_PLANES = -1
const PIXELS_AT = 32
/** Blue, green, red and one unused byte. */
const WORD = 4
const RGB = 3
/** Whatever else waits is served between two strips. */
const STRIP_ROWS = 32

/** The monitor that the display stands for; the two lists may be in different orders. */
function monitorOf({ bounds, scaleFactor }: Display, monitors: { bounds: Rect }[]): Rect | undefined {
  const differs = (found: Rect) =>
    (['x', 'y', 'width', 'height'] as const).reduce(
      (sum, side) => sum + Math.abs(found[side] - bounds[side] * scaleFactor),
      0,
    )
  return monitors.map((monitor) => monitor.bounds).sort((a, b) => differs(a) - differs(b))[0]
}

async function takePicture(x: XDisplay, { x: left, y: top, width, height }: Rect): Promise<Buffer> {
  const pixels = Buffer.allocUnsafe(width * height * RGB)
  const takeStrip = async (from: number) => {
    const rows = Math.min(STRIP_ROWS, height - from)
    const place = [left | ((top + from) << 16), width | (rows << 16)]
    const strip = await x.ask(XRequest.getImage, [x.root, ...place, ALL_PLANES], WHOLE_PIXELS)
    if (strip.length < PIXELS_AT + rows * width * WORD) throw new Error('the screen has no 32-bit pixels')
    let to = from * width * RGB
    for (let at = PIXELS_AT, end = at + rows * width * WORD; at < end; at += WORD) {
      pixels[to++] = strip[at + 2]!
      pixels[to++] = strip[at + 1]!
      pixels[to++] = strip[at]!
    }
  }
  // All strips are asked for at once, so that the screen hardly changes between them.
  await Promise.all(Array.from({ length: Math.ceil(height / STRIP_ROWS) }, (_, strip) => takeStrip(strip * STRIP_ROWS)))
  return pixels
}

/** Every display as it stands on the screen; without those that change just now. */
export async function captureScreens(displays: Display[]): Promise<ScreenPicture[]> {
  const x = await connectX()
  try {
    const monitors = await readMonitors(x)
    const pictures = displays.map(async ({ id }, index): Promise<ScreenPicture | undefined> => {
      const place = monitorOf(displays[index]!, monitors)
      if (!place) return
      try {
        return { displayId: id, width: place.width, height: place.height, pixels: await takePicture(x, place) }
      } catch (error) {
        console.error('[desktop] снимок экрана:', (error as Error).message)
      }
    })
    return (await Promise.all(pictures)).filter((picture) => picture !== undefined)
  } finally {
    x.close()
  }
}
