import { lstatSync, readdirSync } from 'node:fs'

/** What lies in a folder. Nothing where there is none, or none that we may read. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/**
 * No call finds the file by the name that was listed for it: that is no UTF-8. On Linux archives made by Windows bring such names.
 */
export const hasLostName = (path: string): boolean =>
  path.includes('\uFFFD') && !lstatSync(path, { throwIfNoEntry: false })
