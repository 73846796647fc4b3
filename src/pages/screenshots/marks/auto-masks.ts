import type { Box, OcrBlock, OcrWord, ShotText } from '#shared/screenshots'
import { mergeMatches, type SecretMatch } from '#shared/secrets'
import { shifted } from '../selection.ts'
import { labelledPasswords } from './labels.ts'
import { isAuto, type MaskLayer, type ShotLayer } from './layers.ts'
import { secretsInLines } from './secrets.ts'

const MARGIN_X = 4
const MARGIN_Y = 2

/** A recognised line, measured from the corner of the selection. */
export interface ReadLine extends OcrBlock {
  secrets: readonly SecretMatch[]
}

/** What was recognised in the selection. */
export interface ReadText {
  blocks: ReadLine[]
  lang?: string
}

export interface FoundSecrets {
  count: number
  /** The kinds of the secrets, in words. */
  what: string
}

/** The part of the line that the match takes: its words where their places are known, else by the number of letters. */
function extentOf({ text, x, w, words }: OcrBlock, { start, end }: SecretMatch): { x: number; w: number } {
  const touched = words?.filter((word) => word.start < end && word.end > start) ?? []
  const [first, last] = [touched[0], touched.at(-1)]
  if (first && last) return { x: first.x, w: last.x + last.w - first.x }
  const length = text.length || 1
  return { x: x + (w * start) / length, w: (w * (end - start)) / length }
}

function maskOver(line: OcrBlock, match: SecretMatch, id: string): MaskLayer {
  const { x, w } = extentOf(line, match)
  return {
    kind: 'mask',
    id,
    x: Math.max(0, x - MARGIN_X),
    y: Math.max(0, line.y - MARGIN_Y),
    w: w + 2 * MARGIN_X,
    h: line.h + 2 * MARGIN_Y,
    mode: 'solid',
    auto: true,
    reason: match.id,
  }
}

interface Recognised {
  ocr: ReadText
  /** The user's layers, and after them a mask over each secret. */
  layers: ShotLayer[]
  secrets: FoundSecrets | undefined
}

export const withoutAuto = (layers: readonly ShotLayer[]): ShotLayer[] => layers.filter((layer) => !isAuto(layer))

/** Takes an answer of the recogniser, whose places are pixels of the selection's picture. */
export function maskSecrets(answer: ShotText, sel: Box, layers: readonly ShotLayer[]): Recognised {
  const [kx, ky] = [answer.width / sel.w, answer.height / sel.h]
  const wordIn = (word: OcrWord): OcrWord => ({ ...word, x: word.x / kx, w: word.w / kx })
  const secrets = secretsInLines(answer.blocks.map(({ text }) => text))
  const labelled = labelledPasswords(answer.blocks)
  const blocks = answer.blocks.map(
    ({ text, x, y, w, h, words }, index): ReadLine => ({
      text,
      secrets: mergeMatches([...(secrets[index] ?? []), ...(labelled[index] ?? [])]),
      x: x / kx,
      y: y / ky,
      w: w / kx,
      h: h / ky,
      words: words?.map(wordIn),
    }),
  )
  const found = blocks.flatMap((line) => line.secrets.map((match) => ({ line, match })))
  const masks = found.map(({ line, match }, index) => shifted(maskOver(line, match, `sec-${index}`), sel, 1))
  const kinds = [...new Set(found.map(({ match }) => match.title))]
  return {
    ocr: { blocks, lang: answer.lang },
    layers: [...withoutAuto(layers), ...masks],
    secrets: masks.length > 0 ? { count: masks.length, what: kinds.join(', ') } : undefined,
  }
}
