import { lstatSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'

/** All files in a folder, by path, while a running application and its browser go on replacing them. */
export function filesIn(path: string): [path: string, content: Buffer][] {
  try {
    if (lstatSync(path).isDirectory()) return readdirSync(path).flatMap((name) => filesIn(join(path, name)))
    return statSync(path).isFile() ? [[path, readFileSync(path)]] : []
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    throw error
  }
}
