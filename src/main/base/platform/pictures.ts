// Pictures that belong to a journal: the owner's alone, each named by the journal.

import { constants } from 'node:fs'
import { mkdir, open, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { PRIVATE_FILE, PRIVATE_FOLDER } from '#shared/platform'

export const PICTURE_BYTES = 20 * 1024 * 1024

export function picturesIn(folder: string) {
  // Names come from a file that others could have changed.
  const pathOf = (name: string) => {
    if (!/^[\w-]+\.png$/.test(name)) throw new Error('Недопустимый снимок')
    return join(folder, name)
  }
  return {
    async write(name: string, picture: Uint8Array): Promise<string> {
      await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER })
      await writeFile(pathOf(name), picture, { mode: PRIVATE_FILE })
      return name
    },

    async read(name: string): Promise<Buffer> {
      const path = pathOf(name)
      const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0)).catch((error) => {
        throw new Error(error.code === 'ENOENT' ? 'Снимок не найден' : 'Недопустимый снимок')
      })
      try {
        const facts = await file.stat()
        if (!facts.isFile() || facts.size > PICTURE_BYTES) throw new Error('Недопустимый снимок')
        return await file.readFile()
      } finally {
        await file.close()
      }
    },

    remove: async (name: string | undefined) => name && rm(pathOf(name), { force: true }),
  }
}
