import type { LibraryCatalog } from '#shared/library/items'
import { type CatalogMeta, readDocument, readMeta, writeDocument } from './cache.ts'
import { takesCommunity } from './document.ts'
import { type CatalogAddresses, fetchCatalog } from './network.ts'
import { type CatalogPart, headOf, type PackedCatalog, packParts } from './parts.ts'

/** Reads the cached document, or asks the network for a newer one, which then takes its place. */
export interface ReaderJob {
  folder: string
  refresh?: {
    addresses: CatalogAddresses
    etag?: string
    /** There is a copy at hand, and it has entries of the community. */
    community: boolean
  }
}

export type ReaderOutcome =
  | { status: 'ok'; catalog: Omit<PackedCatalog, 'parts'>; meta: CatalogMeta }
  /** No cached document, or none that could be read. */
  | { status: 'none' }
  | { status: 'not-modified' }
  | { status: 'error'; error: string }

/** Hands over the parts of what it read one by one, then tells what came of the job. */
export async function readCatalog(job: ReaderJob, take: (part: CatalogPart) => void): Promise<ReaderOutcome> {
  const done = (catalog: LibraryCatalog, meta: CatalogMeta): ReaderOutcome => {
    for (const part of packParts(catalog)) take(part)
    return { status: 'ok', catalog: { head: headOf(catalog), community: takesCommunity(catalog) }, meta }
  }
  const { folder, refresh } = job
  if (!refresh) {
    const catalog = await readDocument(folder)
    return catalog ? done(catalog, (await readMeta(folder)) ?? { fetchedAt: 0 }) : { status: 'none' }
  }
  const held = async () => (refresh.community ? readDocument(folder) : undefined)
  const fetched = await fetchCatalog(refresh.addresses, refresh.etag, held)
  if (fetched.status !== 'ok') return fetched
  const { catalog, body, etag } = fetched
  const meta = { etag, fetchedAt: Date.now(), version: catalog.version }
  const written = writeDocument(folder, body, meta)
  const outcome = done(catalog, meta)
  await written
  return outcome
}
