import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { downloadsFolder } from '#desktop'

/** Puts the picture among the user's downloads, beside earlier ones; answers its path. */
export async function saveCard(png: Uint8Array): Promise<string> {
  const folder = await downloadsFolder()
  await mkdir(folder, { recursive: true })
  for (let copy = 0; ; copy++) {
    const path = join(folder, `yeltocode-usage${copy > 0 ? ` (${copy})` : ''}.png`)
    try {
      await writeFile(path, png, { flag: 'wx' })
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
