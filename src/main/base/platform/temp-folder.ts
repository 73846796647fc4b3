import { chmod, lstat, mkdir, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PRIVATE_FILE, PRIVATE_FOLDER } from '#shared/platform'

/** Where another user of this machine has taken the name, ours has his id at its end. */
export const tempFolderNames = (name: string): string[] => [
  name,
  ...(process.getuid ? [`${name}-${process.getuid()}`] : []),
]

/** False for a folder, or a link to one, that somebody else has made. */
async function isOurs(path: string): Promise<boolean> {
  // `mkdir` fails for a file of that name, which the next line sees.
  await mkdir(path, { recursive: true, mode: PRIVATE_FOLDER }).catch(() => {})
  const found = await lstat(path)
  if (!found.isDirectory() || (process.getuid && found.uid !== process.getuid())) return false
  if (process.getuid) await chmod(path, PRIVATE_FOLDER)
  return true
}

/** A folder below the system's temporary one, which all users share: it is closed to the others. */
async function ownTempFolder(name: string): Promise<string> {
  for (const path of tempFolderNames(name).map((each) => join(tmpdir(), each))) if (await isOurs(path)) return path
  throw new Error(`Папка ${join(tmpdir(), name)} принадлежит другому пользователю`)
}

/** Writes a new file of the owner's alone. The temp cleaner goes by the folder and by how the name begins. */
export async function writeTempFile(folder: string, name: string, data: Uint8Array): Promise<string> {
  const path = join(await ownTempFolder(folder), name)
  await writeFile(path, data, { mode: PRIVATE_FILE, flag: 'wx' })
  return path
}
