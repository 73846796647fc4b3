import { randomBytes } from 'node:crypto'
import { copyFile, mkdir, rm, stat } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import type { DesktopWindow, Dialogs } from '#desktop'
import { foldSpaces, objectOrEmpty, type Result, serialQueue } from '#shared/base'
import { extensionOf, fileFailure, PRIVATE_FOLDER, readWithBackup, writeJsonAtomic } from '#shared/platform'

const MAX_NAME_LENGTH = 48
const MIB = 1024 * 1024

export interface LibraryKind {
  idPrefix: string
  extensions: readonly string[]
  maxMiB: number
  dialogTitle: string
  filterName: string
  /** The title for a file whose name gives none. */
  fallbackName: string
}

export interface LibraryItem {
  id: string
  name: string
}

interface StoredItem extends LibraryItem {
  /** Name of the copy in the library's folder. */
  file: string
}

const isStoredItem = (value: unknown): value is StoredItem => {
  const item = value as Partial<StoredItem> | null
  return typeof item?.id === 'string' && typeof item.file === 'string'
}

const storedItems = (value: unknown): StoredItem[] => {
  const { items } = objectOrEmpty(value)
  return Array.isArray(items) ? items.filter(isStoredItem) : []
}

const displayName = (source: string, fallback: string): string =>
  (foldSpaces(basename(source, extname(source))) || fallback).slice(0, MAX_NAME_LENGTH)

/** Files of the user's own, copied into one folder of the profile and listed in its manifest. */
export function createMediaLibrary<Details extends object>(folder: string, kind: LibraryKind, dialogs: Dialogs) {
  const manifest = join(folder, 'index.json')
  const maxBytes = kind.maxMiB * MIB
  const changes = serialQueue()

  const readItems = async (): Promise<StoredItem[]> => (await readWithBackup(manifest, storedItems)).value ?? []

  /** One read-change-write at a time; a manifest that cannot be read is never replaced. */
  const changeItems = (change: (items: StoredItem[]) => StoredItem[]): Promise<void> => {
    const run = async () => {
      const { value, blocked } = await readWithBackup(manifest, storedItems)
      if (blocked) throw new Error('Список файлов сейчас не читается. Проверьте доступ к папке данных и повторите.')
      await writeJsonAtomic(manifest, { items: change(value ?? []) })
    }
    return changes.run(run)
  }

  // The manifest may have been edited: its names never lead out of the folder.
  const pathOf = ({ file }: StoredItem) => join(folder, basename(file))

  return {
    maxBytes,

    async list(): Promise<(LibraryItem & Details)[]> {
      const items = await readItems()
      const present = await Promise.all(items.map((item) => stat(pathOf(item)).catch(() => undefined)))
      return items.filter((_, index) => present[index]).map(({ file, ...item }) => item as LibraryItem & Details)
    },

    /** Null when the user cancelled. */
    async add(
      describe: (source: string) => Promise<Details>,
      parent?: DesktopWindow,
    ): Promise<Result<{ item: LibraryItem & Details }> | null> {
      const filters = [{ name: kind.filterName, extensions: [...kind.extensions] }]
      const source = await dialogs.openFile({ title: kind.dialogTitle, filters }, parent)
      if (!source) return null
      const extension = extensionOf(source)
      if (!kind.extensions.includes(extension)) return { ok: false, error: 'Формат не поддерживается' }
      try {
        if ((await stat(source)).size > maxBytes) return { ok: false, error: `Файл больше ${kind.maxMiB} МБ` }
        const id = `${kind.idPrefix}${Date.now().toString(36)}${randomBytes(3).toString('hex')}`
        const item = { id, name: displayName(source, kind.fallbackName), ...(await describe(source)) }
        const file = `${id}.${extension}`
        await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER })
        await copyFile(source, join(folder, file))
        await changeItems((items) => [...items, { ...item, file }])
        return { ok: true, item }
      } catch (error) {
        return { ok: false, error: `Файл не добавлен: ${fileFailure(error)}` }
      }
    },

    /** The path of an item's file. */
    async find(id: string): Promise<string | undefined> {
      const item = (await readItems()).find((candidate) => candidate.id === id)
      return item && pathOf(item)
    },

    async remove(id: string): Promise<void> {
      const item = (await readItems()).find((candidate) => candidate.id === id)
      if (!item) return
      await changeItems((items) => items.filter((candidate) => candidate.id !== id))
      await rm(pathOf(item), { force: true }).catch(() => {
        // a file without an item is never shown again
      })
    },
  }
}
