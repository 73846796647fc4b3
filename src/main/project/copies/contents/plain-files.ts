// Files that come into a copy as they are: with packages, tens of thousands.
import { constants, copyFileSync, utimesSync } from 'node:fs'
import { isForbidden, unlessGone } from './entries.ts'

/** Where a virus scanner looks at each new file, the disk does nothing meanwhile. More threads gain little on others. */
const THREADS = 8
/** A thread's own start takes as long as some hundred files. */
const LEAST_FOR_THREAD = 500

export interface PlainFile {
  from: string
  to: string
  atime: Date
  mtime: Date
}

/** Answers which of them only others may read. */
export type CopyFiles = (files: readonly PlainFile[]) => string[] | Promise<string[]>

export function copyFiles(files: readonly PlainFile[]): string[] {
  const copy = ({ from, to, atime, mtime }: PlainFile) => {
    try {
      copyFileSync(from, to, constants.COPYFILE_FICLONE)
      utimesSync(to, atime, mtime)
      return []
    } catch (error) {
      if (!isForbidden(error)) throw error
      return [from]
    }
  }
  return files.flatMap((file) => unlessGone(() => copy(file)) ?? [])
}

/** `inThread` copies a part of them beside the others. */
export async function copyInParts(files: readonly PlainFile[], inThread: CopyFiles): Promise<string[]> {
  const size = Math.max(LEAST_FOR_THREAD, Math.ceil(files.length / THREADS))
  if (files.length <= size) return copyFiles(files)
  const parts: Promise<string[]>[] = []
  for (let at = 0; at < files.length; at += size) parts.push(Promise.resolve(inThread(files.slice(at, at + size))))
  // Whoever gives up removes what is there, and no thread may add to it then.
  await Promise.allSettled(parts)
  return (await Promise.all(parts)).flat()
}
