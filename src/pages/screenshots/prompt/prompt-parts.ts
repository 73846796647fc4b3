import { isPin, type PinLayer } from '../marks/layers.ts'
import type { ShotDoc } from '../marks/shot-doc.ts'

/** Characters of recognised text that a prompt carries. */
const OCR_CAP = 2000

const PIXELS_PER_TOKEN = 750

/** What the picture costs the agent. */
export const estimateTokens = (width: number, height: number): number =>
  width > 0 && height > 0 ? Math.ceil((width * height) / PIXELS_PER_TOKEN) : 0

/** For an agent to read; no shell gets it. */
export const quotePath = (path: string): string => (/\s/.test(path) ? `"${path}"` : path)

/** A place in the picture as a share of its side. */
export const frac = (value: number, total?: number): string =>
  total ? Math.min(1, Math.max(0, value / total)).toFixed(2) : '0'

type Doc = Pick<ShotDoc, 'layers' | 'ocr' | 'source' | 'export' | 'context' | 'note'>

/** The pins among the marks on a screenshot, by their numbers. */
export const pinsOf = ({ layers }: Pick<ShotDoc, 'layers'>): PinLayer[] =>
  layers.filter(isPin).sort((a, b) => a.n - b.n)

export function buildHeader({ export: { path, width, height, scaleFactor, sourceWidth, sourceHeight } }: Doc): string {
  const density = scaleFactor && scaleFactor !== 1 ? ` @${scaleFactor}x` : ''
  const frame = `Кадр ${width}×${height}`
  const taken = density && ` (снят${density})`
  const shrunk = sourceWidth && sourceHeight && sourceWidth !== width
  const details = shrunk
    ? ` (снят ${sourceWidth}×${sourceHeight}${density}, ужат по длинной стороне; 1 px кадра ≈ ${(sourceWidth / width).toFixed(2)} px экрана)`
    : taken
  return `Скриншот: ${quotePath(path)}\n${frame}${details}.`
}

/** A pin for the prompt. Its place is in shares of the picture, which hold however the agent's program scales it. */
export function pinLine({ n, x, y, target, note }: PinLayer, w: number, h: number): string {
  const framed =
    target &&
    ` (рамка ${frac(target.x, w)},${frac(target.y, h)}–${frac(target.x + target.w, w)},${frac(target.y + target.h, h)})`
  const said = note.trim() && ` — ${note.trim()}`
  return `- [${n}] x=${frac(x, w)} y=${frac(y, h)}${framed ?? ''}${said}`
}

export function buildPins(doc: Doc): string {
  const pins = pinsOf(doc)
  const last = pins.at(-1)
  if (!last) return ''
  const { width, height } = doc.export
  return [
    `Открой этот файл — на нём пронумерованные метки [1]–[${last.n}] и рамки вокруг мест, о которых речь.`,
    'Координаты ниже — доля от ширины/высоты кадра (0..1) от левого верхнего угла.',
    '',
    'Что не так:',
    ...pins.map((pin) => pinLine(pin, width, height)),
  ].join('\n')
}

const FENCE = '```'

export function buildOcr({ ocr }: Doc, cap = OCR_CAP): string {
  let read = (ocr?.blocks ?? [])
    .map(({ text }) => text.trim())
    .filter(Boolean)
    .join('\n')
  if (!read) return ''
  // The last word may be cut in two.
  if (read.length > cap) read = `${read.slice(0, cap).replace(/\s+\S*$/, '')}\n…`
  // Whatever stands on the screen could else end the quotation and speak to the agent as the user.
  const quoted = read.replace(/`{3,}/g, (ticks) => "'".repeat(ticks.length))
  return ['Текст со скриншота (OCR, возможны ошибки распознавания):', FENCE, quoted, FENCE].join('\n')
}

function placeOf({ element, url, windowTitle }: Doc['source']): string {
  if (element && (element.selector || element.sourceFile)) {
    const parts = [element.name && `«${element.name}»`, element.selector, element.sourceFile]
    return `элемент ${parts.filter(Boolean).join(' · ')}`
  }
  if (url) return `страница ${url}`
  return windowTitle ? `окно «${windowTitle}»` : ''
}

export function buildContext({ context = {}, source }: Doc): string {
  const { root, branch, paneTitle } = context
  const parts = [
    root && `проект ${root}`,
    branch && `ветка ${branch}`,
    paneTitle && `панель «${paneTitle}»`,
    placeOf(source),
  ]
  const known = parts.filter(Boolean)
  return known.length > 0 ? `Контекст: ${known.join(', ')}.` : ''
}
