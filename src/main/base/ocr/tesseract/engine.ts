import { availableParallelism } from 'node:os'
import { clamp, messageOf } from '#shared/base'
import { platform } from '#shared/platform'
import type { OcrBlock, OcrResult } from '#shared/screenshots'
import { failed, msSince, run } from '../result.ts'
import { linesOf } from './lines.ts'

/** Russian first: it decides between letters that look alike. */
const LANGUAGES = 'rus+eng'
/** Text wherever it stands: whole panes side by side, and lines of signs that are no words. */
const SPARSE_TEXT = '11'
/** A second thread of the program only takes time from the first. */
const ONE_THREAD = { OMP_THREAD_LIMIT: '1' }

/** Text on a screen is half as high as the program likes it. */
const ENLARGED = 2
/** A screen of 1920×1080, enlarged. More only takes longer; so large a picture is mostly of a display with finer pixels. */
const MOST_PIXELS = 8_300_000

export const enlargement = (width: number, height: number): number =>
  clamp(Math.sqrt(MOST_PIXELS / (width * height)), 1, ENLARGED)

/** A full screen takes one run of the program 7 s; four side by side take 2. */
const BAND_PIXELS = 500_000
const MOST_BANDS = 4
/** Higher than a line of text: a line on the border of two bands stands whole in one of them. */
const OVERLAP = 64

/** Beside agents at work a screen full of text takes 10 s. Secrets that are masked late are better than none. */
const LIMIT_MS = 30_000

interface Band {
  top: number
  bottom: number
}

export function bandsOf(width: number, height: number, processors = availableParallelism()): Band[] {
  const count = Math.max(1, Math.min(MOST_BANDS, processors, Math.round((width * height) / BAND_PIXELS)))
  const border = (index: number) => Math.round((height * index) / count)
  return Array.from({ length: count }, (_, index) => ({ top: border(index), bottom: border(index + 1) }))
}

const program = () => platform.findExecutable('tesseract', process.env)

export const available = async (): Promise<boolean> => program() !== null

export async function recognize(path: string, signal?: AbortSignal): Promise<OcrResult> {
  const started = performance.now()
  try {
    const tesseract = program()
    if (!tesseract) throw new Error('программа tesseract не установлена')
    const { default: sharp } = await import('sharp')
    const { width, height } = await sharp(path).metadata()
    const factor = enlargement(width, height)

    const readBand = async ({ top, bottom }: Band): Promise<OcrBlock[]> => {
      const from = Math.max(0, top - OVERLAP)
      const rows = Math.min(height, bottom + OVERLAP) - from
      const input = await sharp(path)
        .extract({ left: 0, top: from, width, height: rows })
        .greyscale()
        .resize(Math.round(width * factor), Math.round(rows * factor), { kernel: 'cubic', fit: 'fill' })
        .png({ compressionLevel: 1 })
        .toBuffer()
      const args = ['stdin', 'stdout', '-l', LANGUAGES, '--psm', SPARSE_TEXT, 'tsv']
      const table = await run(tesseract, args, {
        signal,
        input,
        timeoutMs: LIMIT_MS,
        env: { ...process.env, ...ONE_THREAD },
      })
      return linesOf(table, factor)
        .map((line) => ({ ...line, y: line.y + from }))
        .filter(({ y, h }) => y + h / 2 >= top && y + h / 2 < bottom)
    }
    const bands = await Promise.all(bandsOf(width, height).map(readBand))
    // The program tells lines in an order of its own; a secret over several lines is only seen in theirs.
    const blocks = bands.flat().sort((a, b) => a.y - b.y || a.x - b.x)
    return { ok: true, lang: LANGUAGES, blocks, ms: msSince(started) }
  } catch (error) {
    return failed(messageOf(error), msSince(started))
  }
}
