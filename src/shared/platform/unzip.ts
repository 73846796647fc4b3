import { createWriteStream } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, join, posix } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { PRIVATE_FOLDER } from './private-folders.ts'

/** Unpacks the folder that holds `executable`, wherever it lies in the archive. False when there is none. */
export async function unzipProgram(archive: string, executable: string, target: string): Promise<boolean> {
  const { openPromise } = await import('yauzl')
  // yauzl refuses names that lead out of the target.
  const zip = await openPromise(archive, { autoClose: false })
  try {
    const entries = []
    for await (const entry of zip.eachEntry()) if (!entry.fileName.endsWith('/')) entries.push(entry)
    const program = entries.find(({ fileName }) => posix.basename(fileName) === executable)
    if (!program) return false
    const folder = program.fileName.slice(0, -executable.length)
    for (const entry of entries.filter(({ fileName }) => fileName.startsWith(folder))) {
      const path = join(target, entry.fileName.slice(folder.length))
      await mkdir(dirname(path), { recursive: true, mode: PRIVATE_FOLDER })
      await pipeline(await zip.openReadStreamPromise(entry), createWriteStream(path, { mode: 0o700 }))
    }
    return true
  } finally {
    zip.close()
  }
}
