import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** Writes a file beside those that are there: a name that is taken gets a number. Answers the path. */
export async function writeNewFile(folder: string, name: string, extension: string, data: Uint8Array): Promise<string> {
  await mkdir(folder, { recursive: true })
  for (let copy = 0; ; copy++) {
    const path = join(folder, `${name}${copy > 0 ? ` (${copy})` : ''}${extension}`)
    try {
      await writeFile(path, data, { flag: 'wx' })
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
