import { copyFileSync, existsSync, statSync } from 'node:fs'

/** A stored file that could not be read, or that nobody can make sense of. */
export interface DamagedFile {
  path: string
  /** What serves in its place: its backup, which lacks the last change, or those of its records that are whole. */
  left: 'nothing' | 'backup' | 'part'
  /** The records that another key ring has sealed, as the user knows them. */
  sealed?: readonly string[]
  /** It may be whole: another program holds it, or the access to it is denied. */
  isLocked?: true
}

const COPY = /\.broken-\d+$/

/** Those of this process, each once. */
const found = new Map<string, DamagedFile>()
let tell: ((file: DamagedFile) => void) | undefined

function report(key: string, file: DamagedFile): void {
  found.set(key, file)
  tell?.(file)
}

/**
 * For whoever reads a stored file that makes no sense. The next save takes its place, so a copy stays beside it, and the
 * user is told: once, not at every start until something is saved. False when there is no copy, as on a full disk.
 */
export function damagedFile(path: string, left: DamagedFile['left'] = 'nothing', sealed?: readonly string[]): boolean {
  // Whoever reads all files of a folder comes upon the copies too.
  if (COPY.test(path)) return true
  try {
    // Named by the time of the damage: the next reader finds it kept.
    const copy = `${path}.broken-${Math.round(statSync(path).mtimeMs)}`
    if (existsSync(copy)) return true
    if (!found.has(copy)) report(copy, { path, left, sealed })
    console.error(`[files] ${path} повреждён, вместо него: ${left}`)
    copyFileSync(path, copy)
    return true
  } catch (error) {
    console.error('[files]', error)
    return false
  }
}

/** For whoever may not read a stored file: without a word its content would seem to be gone. */
export function lockedFile(path: string, left: DamagedFile['left']): void {
  if (!found.has(path)) report(path, { path, left, isLocked: true })
}

/** Hears also of what was found before. */
export function onDamagedFile(listener: (file: DamagedFile) => void): void {
  tell = listener
  for (const file of found.values()) listener(file)
}
