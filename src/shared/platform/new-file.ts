import { mkdir, open, rm } from 'node:fs/promises'
import { join } from 'node:path'

/** Writes a file where there is none, whole or not at all. False when one is there already. */
export async function writeIfMissing(path: string, data: string | Uint8Array): Promise<boolean> {
  const file = await open(path, 'wx').catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error
  })
  if (!file) return false
  try {
    try {
      await file.writeFile(data)
      await file.sync()
    } finally {
      // A disk of the network may tell only now that it is full.
      await file.close()
    }
    return true
  } catch (error) {
    // What fits on a full disk would pass for the whole from then on.
    await rm(path, { force: true }).catch(() => {})
    throw error
  }
}

/** Writes a file beside those that are there: a name that is taken gets a number. Answers the path. */
export async function writeNewFile(folder: string, name: string, extension: string, data: Uint8Array): Promise<string> {
  await mkdir(folder, { recursive: true })
  for (let copy = 0; ; copy++) {
    const path = join(folder, `${name}${copy > 0 ? ` (${copy})` : ''}${extension}`)
    if (await writeIfMissing(path, data)) return path
  }
}
