import { readFile, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { withDeadline } from '#shared/base'
import { isThere } from './is-there.ts'
import { isInside } from './path-keys.ts'
import { platform } from './platform.ts'

/** The user's own folders: their key in user-dirs.dirs, their name in Windows' registry, and their usual name. */
const USER_FOLDERS = {
  desktop: { key: 'DESKTOP', registered: 'Desktop', usual: 'Desktop' },
  documents: { key: 'DOCUMENTS', registered: 'Personal', usual: 'Documents' },
  downloads: { key: 'DOWNLOAD', registered: '{374DE290-123F-4565-9164-39C4925E467B}', usual: 'Downloads' },
  pictures: { key: 'PICTURES', registered: 'My Pictures', usual: 'Pictures' },
}

/** A drive of the network that is away takes long to say so. */
const DISK_MS = 500
const isThereSoon = (path: string) => withDeadline(isThere(path), DISK_MS, () => false)

/** As the desktop names it. It needn't exist. */
export async function userFolder(
  name: keyof typeof USER_FOLDERS,
  home = homedir(),
  config = process.env.XDG_CONFIG_HOME,
): Promise<string> {
  const { key, registered, usual } = USER_FOLDERS[name]
  // OneDrive and companies move them elsewhere.
  const moved = await platform.userFolder?.(registered)
  if (moved && (await isThereSoon(moved))) return moved
  // Without the file the usual names hold.
  const named = await readFile(join(config || join(home, '.config'), 'user-dirs.dirs'), 'utf8').catch(() => '')
  const given = new RegExp(`^XDG_${key}_DIR="(.*)"`, 'm').exec(named)?.[1]
  return resolve(home, given?.replace('$HOME', '.') ?? usual)
}

const toReal = (path: string) => realpath(path).catch(() => path)

/** By home folder. Windows starts a program for each answer, and the question is asked before many a step of git. */
const known = new Map<string, Promise<string[]>>()

/**
 * The home folder and those in which whatever the user saves comes to lie. None of them is one project: what he says about it
 * tells nothing about the next archive that is unpacked there.
 */
export function gatheringFolders(): Promise<string[]> {
  const home = homedir()
  const find = async () => {
    const real = await toReal(home)
    const own = await Promise.all(
      (['desktop', 'documents', 'downloads'] as const).map((name) => userFolder(name, real)),
    )
    return [real, ...(await Promise.all(own.map(toReal)))]
  }
  const folders = known.get(home) ?? find()
  known.set(home, folders)
  return folders
}

/** The folder is one of those, or holds one. */
export async function isGathering(folder: string): Promise<boolean> {
  const real = await toReal(folder)
  return (await gatheringFolders()).some((each) => isInside(real, each))
}
