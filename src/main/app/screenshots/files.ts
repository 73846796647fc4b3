import { writeTempFile } from '#main/base/platform'

let written = 0

/** The cleaner of temporary files goes by these names: "ocr" is for pictures whose secrets are not masked. */
export const writeShot = (png: Uint8Array, prefix: 'shot' | 'ocr' = 'shot'): Promise<string> =>
  writeTempFile('yelto-shot', `${prefix}-${Date.now()}-${written++}.png`, png)
