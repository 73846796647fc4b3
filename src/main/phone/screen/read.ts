import type { OcrBlock } from '#shared/screenshots'
import type { PhoneDriver, PhoneNode, PhoneScreen } from '../driver.ts'
import { oneLine } from './nodes.ts'

/** The texts in a picture. */
export type Recognise = (png: Buffer, signal: AbortSignal) => Promise<OcrBlock[]>

export interface ReadOptions {
  /** Also reads the picture when the tree says enough; or tells, by the tree, whether to. */
  ocr?: boolean | ((tree: PhoneScreen) => boolean)
  /** The slower tree, without what lies hidden below other windows. */
  exact?: boolean
}

/** Below this the app draws its texts itself, as games do. */
const ENOUGH_LABELS = 3
/** A label is recognised in a line by its start: the end may be cut, or on the next line. */
const TELLING_START = 12
/** Shorter labels stand in many lines by chance, so they have to be the whole line. */
const TELLING_LENGTH = 3

const needsOcr = ({ nodes }: PhoneScreen): boolean => nodes.filter(({ label }) => label).length < ENOUGH_LABELS

/** `scale` is the picture's pixels for one touch unit. */
function ocrNodes(blocks: readonly OcrBlock[], scale: number): PhoneNode[] {
  const inUnits = (pixels: number) => Math.round(pixels / scale)
  return blocks
    .filter(({ text }) => text.trim())
    .map(({ text, x, y, w, h }) => ({
      role: 'ocr',
      label: oneLine(text),
      x: inUnits(x),
      y: inUnits(y),
      w: inUnits(w),
      h: inUnits(h),
      ref: '',
    }))
}

function repeats(line: string, label: string): boolean {
  const [read, known] = [line.toLowerCase(), label.toLowerCase()]
  return known.length < TELLING_LENGTH ? read === known : read.includes(known.slice(0, TELLING_START))
}

/** The phone's screen; where the tree of its interface says little, with the texts in its picture. */
export async function read(
  driver: Pick<PhoneDriver, 'screen' | 'screenshot'>,
  recognise: Recognise,
  signal: AbortSignal,
  { ocr = false, exact = false }: ReadOptions = {},
): Promise<PhoneScreen> {
  const screen = await driver.screen({ exact })
  const isWanted = typeof ocr === 'function' ? ocr(screen) : ocr
  if (!isWanted && !needsOcr(screen)) return screen
  try {
    const { png, scale } = await driver.screenshot()
    const labels = screen.nodes.flatMap(({ label }) => label || [])
    const lines = ocrNodes(await recognise(png, signal), scale)
    const news = lines.filter((line) => !labels.some((label) => repeats(line.label, label)))
    if (news.length === 0) return screen
    return {
      ...screen,
      nodes: [...screen.nodes, ...news].sort((a, b) => a.y - b.y || a.x - b.x),
      via: screen.nodes.length > 0 ? 'ax+ocr' : 'ocr',
    }
  } catch {
    // The tree alone is worth more than no answer.
    return isWanted || screen.nodes.length === 0 ? { ...screen, unread: true } : screen
  }
}
