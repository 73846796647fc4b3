import { cut } from '#shared/base'

const LONGEST_PREVIEW = 280

/** A task as one short line. */
export function promptPreview(text: string) {
  return cut(text.replace(/[\s\u0000-\u001f\u007f]+/g, ' ').trim(), LONGEST_PREVIEW)
}
