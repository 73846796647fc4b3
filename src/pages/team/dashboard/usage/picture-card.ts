import { fmtCount, fmtUsd, tokensWord } from '#pages/kit/format'
import type { UsageSummary } from '#shared/online/statistics'

const [WIDTH, HEIGHT] = [1200, 630]
const [LEFT, MIDDLE] = [64, 650]
const BARS = { step: 35, width: 24, bottom: 510, height: 150 }
/** The card leaves the application, so it is the same in every theme. */
const COLORS = { ground: '#0a0a0a', accent: '#5c8fff', ink: '#fafafa', dim: '#a1a1a1', faint: '#858585' }
const FACE = '"Inter Variable", sans-serif'

type Line = [text: string, x: number, y: number, font: string, color: string]

const linesOf = ({ totals }: UsageSummary): Line[] => [
  ['YeltoCode', LEFT, 80, 'bold 30px', COLORS.accent],
  ['Расход за 30 дней', LEFT, 138, '22px', COLORS.dim],
  [fmtCount(totals.total), LEFT, 248, 'bold 72px', COLORS.ink],
  [tokensWord(totals.total), LEFT, 290, '24px', COLORS.dim],
  [fmtUsd(totals.costUsd), MIDDLE, 248, 'bold 48px', COLORS.ink],
  ['оценочная стоимость', MIDDLE, 290, '22px', COLORS.dim],
  [`${new Date().toLocaleDateString('ru')} · Локальная статистика Claude и Codex`, LEFT, 576, '18px', COLORS.faint],
]

/** The figures of 30 days as a PNG. */
export async function drawUsageCard(summary: UsageSummary): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(WIDTH, HEIGHT)
  const pen = canvas.getContext('2d')!
  pen.fillStyle = COLORS.ground
  pen.fillRect(0, 0, WIDTH, HEIGHT)

  const most = Math.max(1, ...summary.byDay.map(({ totals }) => totals.total))
  pen.fillStyle = COLORS.accent
  for (const [day, { totals }] of summary.byDay.entries()) {
    pen.fillRect(LEFT + BARS.step * day, BARS.bottom, BARS.width, (-BARS.height * totals.total) / most)
  }
  for (const [text, x, y, font, color] of linesOf(summary)) {
    // A canvas does not wait for a face.
    await document.fonts.load(`${font} ${FACE}`, text)
    pen.font = `${font} ${FACE}`
    pen.fillStyle = color
    pen.fillText(text, x, y)
  }

  return new Uint8Array(await (await canvas.convertToBlob({ type: 'image/png' })).arrayBuffer())
}
