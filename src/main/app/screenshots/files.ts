import { writePromptPicture, writeTempFile } from '#main/base/platform'

let written = 0

const newName = (prefix: string) => `${prefix}-${Date.now()}-${written++}.png`

export const writeShot = (png: Uint8Array): Promise<string> => writePromptPicture('shots', newName('shot'), png)

/** Its secrets are not masked: the cleaner of temporary files knows it by its name, should we not come to delete it. */
export const writeCrop = (png: Uint8Array): Promise<string> => writeTempFile('yelto-shot', newName('ocr'), png)
