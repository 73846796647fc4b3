import { readdirSync } from 'node:fs'

/** What lies in a folder. Nothing where there is none, or none that we may read. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}
