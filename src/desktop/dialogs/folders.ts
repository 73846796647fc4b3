import { mkdir, readdir, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, extname, join, parse, resolve } from 'node:path'
import { withDeadline } from '#shared/base'
import { fileFailure, platform } from '#shared/platform'
import type { FolderEntry, Listing, Place } from '#shared/window/dialogs'

/** Which files a chooser shows: none, or those with these extensions (all, when the list is empty). */
export type FileFilter = { folders: true } | { folders: false; extensions: string[] }

// The user's own folders: their key in user-dirs.dirs, their name in Windows' registry, and their usual name.
const DOWNLOADS = {
  name: 'Загрузки',
  key: 'DOWNLOAD',
  registered: '{374DE290-123F-4565-9164-39C4925E467B}',
  usual: 'Downloads',
}
const DESKTOP = { name: 'Рабочий стол', key: 'DESKTOP', registered: 'Desktop', usual: 'Desktop' }
const DOCUMENTS = { name: 'Документы', key: 'DOCUMENTS', registered: 'Personal', usual: 'Documents' }
const PICTURES = { name: 'Изображения', key: 'PICTURES', registered: 'My Pictures', usual: 'Pictures' }
const USER_FOLDERS = [DESKTOP, DOCUMENTS, DOWNLOADS]

/** A drive of the network that is away takes long to say so. */
const DISK_MS = 500

const statOf = (path: string) => stat(path).catch(() => undefined)
const statSoon = (path: string) => withDeadline(statOf(path), DISK_MS, () => undefined)

export async function listFolder(folder: string, filter: FileFilter): Promise<Listing> {
  const parent = dirname(folder) === folder ? undefined : dirname(folder)
  const fits = ({ name, folder: isFolder }: FolderEntry) =>
    isFolder ||
    (!filter.folders &&
      (filter.extensions.length === 0 || filter.extensions.includes(extname(name).slice(1).toLowerCase())))
  try {
    const found = await readdir(folder, { withFileTypes: true })
    const entries = await Promise.all(
      found.map(async (entry) => {
        const path = join(folder, entry.name)
        const kind = entry.isSymbolicLink() ? await statOf(path) : entry
        return { name: entry.name, path, folder: kind?.isDirectory() ?? false }
      }),
    )
    const { compare } = new Intl.Collator('ru', { numeric: true })
    const shown = entries.filter(fits).sort((a, b) => Number(b.folder) - Number(a.folder) || compare(a.name, b.name))
    return { folder, parent, entries: shown }
  } catch (error) {
    return { folder, parent, entries: [], error: fileFailure(error) }
  }
}

/** What a path leads to, as it was typed in the folder `from`. */
export async function openPath(from: string, typed: string, filter: FileFilter): Promise<Listing | { file: string }> {
  const path = resolve(from, typed.replace(/^~(?=[/\\]|$)/, homedir))
  return !filter.folders && (await statOf(path))?.isFile() ? { file: path } : listFolder(path, filter)
}

export async function createFolder(from: string, name: string): Promise<{ path: string } | { error: string }> {
  if (/[/\\]/.test(name)) return { error: 'в имени не может быть косой черты' }
  const path = join(from, name)
  try {
    await mkdir(path)
    return { path }
  } catch (error) {
    return { error: fileFailure(error) }
  }
}

async function userFolder(
  { key, registered, usual }: typeof DOWNLOADS,
  home: string,
  config: string | undefined,
): Promise<string> {
  // OneDrive and companies move them elsewhere.
  const moved = await platform.userFolder?.(registered)
  if (moved && (await statSoon(moved))?.isDirectory()) return moved
  // Without the file the usual names hold.
  const named = await readFile(join(config || join(home, '.config'), 'user-dirs.dirs'), 'utf8').catch(() => '')
  const given = new RegExp(`^XDG_${key}_DIR="(.*)"`, 'm').exec(named)?.[1]
  return resolve(home, given?.replace('$HOME', '.') ?? usual)
}

/** The user's own folders, as the desktop names them. None has to exist. */
export const desktopFolder = (): Promise<string> => userFolder(DESKTOP, homedir(), process.env.XDG_CONFIG_HOME)
export const downloadsFolder = (): Promise<string> => userFolder(DOWNLOADS, homedir(), process.env.XDG_CONFIG_HOME)
export const picturesFolder = (): Promise<string> => userFolder(PICTURES, homedir(), process.env.XDG_CONFIG_HOME)

/** Windows has a tree of folders for each drive. */
async function findDisks(home: string): Promise<Place[]> {
  if (process.platform !== 'win32') return [{ kind: 'disk', name: 'Компьютер', path: parse(home).root }]
  const roots = [...'CDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => `${letter}:\\`)
  const found = await Promise.all(roots.map(statSoon))
  return roots
    .filter((_, at) => found[at])
    .map((path): Place => ({ kind: 'disk', name: `Диск ${path.slice(0, 2)}`, path }))
}

/** The home folder, those of the user's usual folders that exist, and the disks. */
export async function findPlaces(home = homedir(), config = process.env.XDG_CONFIG_HOME): Promise<Place[]> {
  const own = await Promise.all(
    USER_FOLDERS.map(async (folder): Promise<Place[]> => {
      const path = await userFolder(folder, home, config)
      return path !== home && (await statOf(path))?.isDirectory() ? [{ kind: 'folder', name: folder.name, path }] : []
    }),
  )
  return [{ kind: 'home', name: 'Домашняя папка', path: home }, ...own.flat(), ...(await findDisks(home))]
}
