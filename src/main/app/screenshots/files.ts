import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ownTempFolder } from '#main/base/platform'
import { PRIVATE_FILE } from '#shared/platform'

let written = 0

const shotTempDir = (): Promise<string> => ownTempFolder('yelto-shot')

/** The cleaner of temporary files goes by these names: "ocr" is for pictures whose secrets are not masked. */
export async function writeShot(png: Uint8Array, prefix: 'shot' | 'ocr' = 'shot'): Promise<string> {
  const path = join(await shotTempDir(), `${prefix}-${Date.now()}-${written++}.png`)
  await writeFile(path, png, { mode: PRIVATE_FILE, flag: 'wx' })
  return path
}
