import { stat } from 'node:fs/promises'
import { isAbsolute } from 'node:path'

/**
 * A folder in which a model or a script wants agents to work. One that is not there must be refused: a pane would start in
 * the user's home folder, and whoever has named it would not hear of that.
 */
export async function existingFolder(path: string): Promise<string> {
  if (!isAbsolute(path)) throw new Error(`путь папки не абсолютный: ${path}`)
  const facts = await stat(path).catch(() => undefined)
  if (!facts?.isDirectory()) throw new Error(`папки не существует: ${path}`)
  return path
}
