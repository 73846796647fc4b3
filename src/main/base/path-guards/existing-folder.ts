import { stat } from 'node:fs/promises'
import { isAbsolute } from 'node:path'

/**
 * A folder that was named for agents to work in. One that is not there must be refused: a pane would start in the user's home
 * folder, a chat in a new and empty one, and whoever has named it would not hear of that.
 */
export async function existingFolder(path: string): Promise<string> {
  if (!isAbsolute(path)) throw new Error(`путь папки не абсолютный: ${path}`)
  const facts = await stat(path).catch(() => undefined)
  if (!facts?.isDirectory()) throw new Error(`папки не существует: ${path}`)
  return path
}
