/** What task bars, switchers and docks ask for. A larger one would not fit into one request of the X protocol. */
const SIZES = [16, 32, 48, 128]

/** The logo of the title bar, on its grid of 18: a rounded square with a prompt in it. */
const GRID = 18
const SQUARE = { half: 8, radius: 4.5 }
const BLUE = { red: 0x2a, green: 0x79, blue: 0xe8 }
const STROKE_WIDTH = 1.75
const STROKES = [
  { x: 5, y: 6, dx: 2.75, dy: 3 },
  { x: 5, y: 12, dx: 2.75, dy: -3 },
  { x: 9.75, y: 12, dx: 3.25, dy: 0 },
]

const clamp = (value: number) => Math.max(0, Math.min(1, value))

/** The blue with this share of white in it, as an RGB number. */
function whitened(share: number): number {
  const mix = (part: number) => Math.round(part + (255 - part) * share)
  return (mix(BLUE.red) << 16) | (mix(BLUE.green) << 8) | mix(BLUE.blue)
}

/** ARGB pixels. This runs at each start, so only corners and strokes are worked out pixel by pixel. */
function draw(size: number): Uint32Array {
  const unit = size / GRID
  const pixels = new Uint32Array(size * size)
  const blue = whitened(0)

  // How far a row or column lies beyond the straight part of the square's edges.
  const beyond = Array.from({ length: size }, (_, at) =>
    Math.max(0, Math.abs(at + 0.5 - size / 2) - (SQUARE.half - SQUARE.radius) * unit),
  )
  const rows = new Map<number, number[]>()
  beyond.forEach((dy, y) => {
    const opacity = (dx: number) => 255 * clamp(0.5 + SQUARE.radius * unit - Math.sqrt(dx * dx + dy * dy))
    const row = rows.get(dy) ?? beyond.map((dx) => (opacity(dx) << 24) | blue)
    rows.set(dy, row)
    pixels.set(row, y * size)
  })

  const reach = (STROKE_WIDTH / 2) * unit + 0.5
  for (const stroke of STROKES) {
    const [left, top, dx, dy] = [stroke.x * unit, stroke.y * unit, stroke.dx * unit, stroke.dy * unit]
    for (let y = Math.floor(top + Math.min(0, dy) - reach); y < top + Math.max(0, dy) + reach; y++) {
      for (let x = Math.floor(left - reach); x < left + dx + reach; x++) {
        const fromLeft = x + 0.5 - left
        const fromTop = y + 0.5 - top
        const along = clamp((fromLeft * dx + fromTop * dy) / (dx * dx + dy * dy))
        const white = clamp(reach - Math.hypot(fromLeft - along * dx, fromTop - along * dy))
        // Where two strokes meet, the whiter pixel stays.
        if (white > 0) pixels[y * size + x] = Math.max(pixels[y * size + x] ?? 0, 0xff000000 + whitened(white))
      }
    }
  }
  return pixels
}

let drawn: Uint32Array | undefined

/** The value of _NET_WM_ICON: for each size its width, its height and its pixels. The browser gives 16 × 16 only. */
export function windowIcon(): Uint32Array {
  if (drawn) return drawn
  drawn = new Uint32Array(SIZES.reduce((words, size) => words + 2 + size * size, 0))
  let at = 0
  for (const size of SIZES) {
    drawn.set([size, size], at)
    drawn.set(draw(size), at + 2)
    at += 2 + size * size
  }
  return drawn
}
