import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, extname, join, parse, resolve } from 'node:path'
import { withDeadline } from '#shared/base'
import { fileFailure, userFolder } from '#shared/platform'
import type { FolderEntry, Listing, Place } from '#shared/window/dialogs'

/** Which files a chooser shows: none, or those with these extensions (all, when the list is empty). */
export type FileFilter = { folders: true } | { folders: false; extensions: string[] }

const USER_FOLDERS = [
  ['desktop', 'Рабочий стол'],
  ['documents', 'Документы'],
  ['downloads', 'Загрузки'],
] as const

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

/** None has to exist. */
export const desktopFolder = (): Promise<string> => userFolder('desktop')
export const downloadsFolder = (): Promise<string> => userFolder('downloads')
export const picturesFolder = (): Promise<string> => userFolder('pictures')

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
    USER_FOLDERS.map(async ([folder, name]): Promise<Place[]> => {
      const path = await userFolder(folder, home, config)
      return path !== home && (await statOf(path))?.isDirectory() ? [{ kind: 'folder', name, path }] : []
    }),
  )
  return [{ kind: 'home', name: 'Домашняя папка', path: home }, ...own.flat(), ...(await findDisks(home))]
}
