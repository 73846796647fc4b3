/** A word of a line: which characters of its text it is, and where they stand in the picture. */
export interface OcrWord {
  start: number
  end: number
  x: number
  w: number
}

/** A recognised line, in whole pixels from the top left of the picture. */
export interface OcrBlock {
  text: string
  x: number
  y: number
  w: number
  h: number
  /** From engines that tell them: a place in the line need not be guessed then. */
  words?: OcrWord[]
}

export interface OcrResult {
  ok: boolean
  lang?: string
  blocks: OcrBlock[]
  /** How long the recognition took; 0 when it did not start. */
  ms: number
  /** Only when `ok` is false. */
  error?: string
}
