import type { ShotDoc } from '../marks/shot-doc.ts'
import type { ShotPreset } from './presets.ts'
import { buildContext, buildHeader, buildOcr, buildPins, estimateTokens, pinsOf, quotePath } from './prompt-parts.ts'
import { hasPlaceholders, renderTemplate } from './template.ts'

const HEAVY_TOKENS = 1600
const MOST_TILES = 4

interface ShotPrompt {
  text: string
  /** What the picture costs the agent. */
  tokens: number
  warnings: string[]
}

function warningsFor(doc: ShotDoc, body: string, tokens: number): string[] {
  const numbers = pinsOf(doc).map(({ n }) => n)
  return [
    numbers.length === 0 &&
      body.includes('{{pins}}') &&
      'в снимке нет пронумерованных пинов — агенту нечего искать по списку',
    tokens > HEAVY_TOKENS && `кадр тяжёлый: ≈${tokens} токенов, стоит ужать до 1280 px по длинной стороне`,
    (doc.export.tiles?.length ?? 0) > MOST_TILES && 'больше 4 частей — сузь регион, иначе агент утонет',
    ...numbers
      .filter((n, index) => numbers.indexOf(n) < index)
      .map((n) => `номер [${n}] встречается дважды — связь с картинкой сломается`),
  ].filter((warning) => warning !== false)
}

/** What an agent is told about a screenshot. `extra`: further names that the preset's text may use. */
export function buildShotPrompt(doc: ShotDoc, preset: ShotPreset, extra: Record<string, string> = {}): ShotPrompt {
  const { path, width, height } = doc.export
  const { root = '', branch = '', paneTitle = '', workspaceName = '' } = doc.context ?? {}
  const sections = { pins: buildPins(doc), ocr: buildOcr(doc), context: buildContext(doc) }
  const body = renderTemplate(preset.body, {
    ...sections,
    path: quotePath(path),
    frame: `${width}×${height}`,
    root,
    branch,
    pane: paneTitle,
    workspace: workspaceName,
    note: doc.note ?? '',
    ...extra,
  }).trim()
  /** The preset's own text may have the section already. */
  const unused = (name: keyof typeof sections) => (preset.body.includes(`{{${name}}}`) ? '' : sections[name])
  const pinsAndText = [unused('pins'), unused('ocr')]
  const text = [
    hasPlaceholders(preset.body) ? '' : buildHeader(doc),
    ...(preset.ocrFirst ? pinsAndText.reverse() : pinsAndText),
    unused('context'),
    body,
  ]
    .filter((section) => section.trim())
    .join('\n\n')
  const tokens = estimateTokens(width, height)
  return { text, tokens, warnings: warningsFor(doc, preset.body, tokens) }
}
