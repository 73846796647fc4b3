import { messageOf, numberOr, objectOrEmpty, onlyObjects, text } from '#shared/base'
import type { OcrResult } from '#shared/screenshots'
import { failed } from '../result.ts'

const size = numberOr(0)

/** What the script's error code means. */
function explain(code: string): string {
  const known = code.trim()
  if (!known) return 'неизвестная ошибка'
  if (known === 'no-file') return 'нет файла'
  if (known === 'no-image') return 'не удалось прочитать изображение'
  return known.replace(/^vision-failed/, 'Vision не справился').replace(/^script-error/, 'скрипт распознавания упал')
}

function jsonIn(output: string): string {
  if (output.startsWith('{')) return output
  if (!/^[A-Za-z\d+/\s]+=*$/.test(output)) throw new Error('не base64')
  const decoded = Buffer.from(output, 'base64').toString().trim()
  if (!decoded.startsWith('{')) throw new Error('не JSON')
  return decoded
}

/** The script tells places as shares of the picture, measured from its bottom left. */
export function parseMacOcrOutput(stdout: string, imageW = 0, imageH = 0): OcrResult {
  const output = stdout.trim()
  if (!output) return failed('пустой ответ скрипта')
  let answer: Record<string, unknown>
  try {
    answer = objectOrEmpty(JSON.parse(jsonIn(output)))
  } catch (error) {
    return failed(`не разобрал ответ: ${messageOf(error)}`)
  }
  if (answer.ok !== true) return failed(explain(text(answer.error)))
  const [width, height] = [imageW > 0 ? imageW : size(answer.w), imageH > 0 ? imageH : size(answer.h)]
  if (!(width > 0 && height > 0 && Number.isFinite(width * height))) return failed('неизвестен размер кадра')
  const pixels = (share: number, side: number) => Math.max(0, Math.round(share * side))
  const blocks = onlyObjects(answer.lines)
    .map((line) => ({ text: text(line.text), x: size(line.x), y: size(line.y), w: size(line.w), h: size(line.h) }))
    .filter((line) => line.text)
    .map((line) => ({
      text: line.text,
      x: pixels(line.x, width),
      y: pixels(1 - line.y - line.h, height),
      w: pixels(line.w, width),
      h: pixels(line.h, height),
    }))
  const lang = text(answer.lang)
  return { ok: true, ...(lang && { lang }), blocks, ms: 0 }
}
