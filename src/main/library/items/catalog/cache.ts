import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { isRecord, textOnly } from '#shared/base'
import type { LibraryCatalog } from '#shared/library/items'
import { writeTextAtomic } from '#shared/platform'
import { normalizeCatalog } from './document.ts'

/** What is known of the cached document without reading it. */
export interface CatalogMeta {
  etag?: string
  /** When the document was fetched or last confirmed; 0 when unknown. */
  fetchedAt: number
  version?: string
}

/** One folder for all profiles of the user. */
export const catalogFolder = (): string => join(homedir(), '.yeltocode', 'catalog')

/** Nothing when there is no record. */
export async function readMeta(folder: string): Promise<CatalogMeta | undefined> {
  try {
    const raw: unknown = JSON.parse(await readFile(join(folder, 'meta.json'), 'utf8'))
    if (!isRecord(raw)) return
    return {
      etag: textOnly(raw.etag),
      fetchedAt: Number(raw.fetchedAt) || 0,
      version: textOnly(raw.version),
    }
  } catch {
    return undefined
  }
}

export const writeMeta = (folder: string, meta: CatalogMeta): Promise<void> =>
  writeTextAtomic(join(folder, 'meta.json'), JSON.stringify(meta))

export const hasDocument = (folder: string): boolean => existsSync(join(folder, 'catalog.json'))

export async function readDocument(folder: string): Promise<LibraryCatalog | undefined> {
  try {
    return normalizeCatalog(JSON.parse(await readFile(join(folder, 'catalog.json'), 'utf8')))
  } catch {
    return undefined // a missing or damaged one is replaced by the next download
  }
}

/** Without the cache the next start fetches the catalog again, and that is all. */
export async function writeDocument(folder: string, body: string, meta: CatalogMeta): Promise<void> {
  try {
    await writeTextAtomic(join(folder, 'catalog.json'), body)
    await writeMeta(folder, meta)
  } catch (error) {
    console.error('[catalog] кэш не записан:', error)
  }
}
