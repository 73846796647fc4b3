import { lstat, mkdir, realpath, rename, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, relative, resolve } from 'node:path'

async function topOfVolume(path: string): Promise<string> {
  const { dev } = await lstat(path)
  let top = path
  while (dirname(top) !== top && (await lstat(dirname(top))).dev === dev) top = dirname(top)
  return top
}

/** A file system takes 255 bytes; the number of a copy and `.trashinfo` follow. */
const LONGEST_NAME_BYTES = 235

/** The whole name stands in the note beside the file, so in the trash the end of a long one will do. */
function nameInTrash(path: string): string {
  const letters = [...basename(path)]
  while (Buffer.byteLength(letters.join('')) > LONGEST_NAME_BYTES) letters.shift()
  return letters.join('')
}

/** The desktop's trash: a folder of files beside a folder of .trashinfo files that say where each came from. */
async function moveInto(trash: string, path: string, writtenPath: string): Promise<void> {
  await mkdir(join(trash, 'files'), { recursive: true, mode: 0o700 })
  await mkdir(join(trash, 'info'), { recursive: true, mode: 0o700 })
  const date = new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString().slice(0, 19)
  const note = `[Trash Info]\nPath=${encodeURI(writtenPath)}\nDeletionDate=${date}\n`
  const wanted = nameInTrash(path)
  for (let copy = 1; ; copy++) {
    const name = copy === 1 ? wanted : `${wanted}.${copy}`
    const info = join(trash, 'info', `${name}.trashinfo`)
    try {
      // The .trashinfo file reserves the name.
      await writeFile(info, note, { flag: 'wx' })
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue
      throw error
    }
    try {
      await rename(path, join(trash, 'files', name))
      return
    } catch (error) {
      await rm(info, { force: true })
      throw error
    }
  }
}

/** Files of another volume go to the trash of that volume: moving to the trash never copies. */
export async function moveToTrash(given: string): Promise<void> {
  const path = resolve(given)
  await lstat(path)
  if (process.platform !== 'linux') {
    const { default: trash } = await import('trash')
    // The path names one file, whatever stars or brackets it holds.
    return trash(path, { glob: false })
  }
  const home = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'Trash')
  try {
    await moveInto(home, path, path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    // As it is written, the path may come to that volume by a link, which would seem to be its top.
    const there = join(await realpath(dirname(path)), basename(path))
    const top = await topOfVolume(dirname(there))
    await moveInto(join(top, `.Trash-${process.getuid?.()}`), there, relative(top, there))
  }
}
