// Pictures that have no other file, and that prompts name by their path. They lie in the profile, as the begun prompts do:
// a restart of the computer empties the system's temporary folder.

import { realpathSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import { isInside, PRIVATE_FILE, PRIVATE_FOLDER } from '#shared/platform'
import { yeltoPath } from './data-roots.ts'
import { cleanOldFiles } from './temp-cleaner.ts'

/** Longer than the longest usage limit: an agent may come to its prompt only when that is over. */
const KEPT_MS = 8 * 24 * 60 * 60 * 1000
const FOLDER_CAP = 500 * 1024 * 1024

/** `pasted`: from the clipboard or a web page. `shots`: of the screen. */
const KINDS = ['pasted', 'shots'] as const

type PictureKind = (typeof KINDS)[number]

export const promptPictures = (kind: PictureKind): string => yeltoPath(kind)

/** Having sent such a picture, the user has allowed his agents to read it. */
export const promptPictureFolders = (): string[] => KINDS.map(promptPictures)

/** Without links: one may lead from there to anything. macOS and Windows know one file by several spellings. */
function realPath(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    return '' // it is gone
  }
}

function isPromptPicture(path: string): boolean {
  const folder = dirname(realPath(path))
  return promptPictureFolders().some((each) => realPath(each) === folder)
}

/** `sent`: the real paths of what the user has attached. By that too he has allowed his agent to read it. */
export function isSent(path: string, sent: Iterable<string>): boolean {
  // The agent names a relative one from another folder.
  const file = isAbsolute(path) && realPath(path)
  if (!file) return false
  return isPromptPicture(file) || [...sent].some((place) => isInside(place, file))
}

/** Writes a new file of the owner's alone. */
export async function writePromptPicture(kind: PictureKind, name: string, data: Uint8Array): Promise<string> {
  const folder = promptPictures(kind)
  await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER })
  const path = join(folder, name)
  await writeFile(path, data, { mode: PRIVATE_FILE, flag: 'wx' })
  return path
}

/** `inUse`: begun prompts, which may wait for long, and lists of what is shown. The pictures that they name stay. */
export async function tidyPromptPictures(inUse: string): Promise<void> {
  for (const kind of KINDS) {
    await cleanOldFiles({ dir: promptPictures(kind), maxAgeMs: KEPT_MS, maxBytes: FOLDER_CAP, needed: inUse })
  }
}
