import { plural } from '#shared/base'
import { BUNDLED_CATALOG } from '#shared/library/built-in-catalog'
import type { CatalogItem, CatalogReply, CatalogResult, CatalogSource } from '#shared/library/items'
import { searchText } from './search.ts'

/** What the page shows until the main process has answered, and when it doesn't. */
export const BUILT_IN: CatalogResult = { catalog: BUNDLED_CATALOG, source: 'bundled', fetchedAt: 0 }

/** A copy that is replaced while its parts are read is given up for the next one. */
const MAX_COPIES = 3

/** The last catalog that came without an error. It outlives the screen: tens of megabytes are not read twice. */
let kept: CatalogResult | undefined

const ask = (force: boolean): Promise<CatalogReply> | undefined =>
  (force && yelto.catalogRefresh()) || yelto.catalogList(force)

/** So many parts are on their way while one is parsed; more would keep the main process from the user's keys. */
const PARTS_AHEAD = 3

/** Null when a newer copy has taken its place. */
async function readParts({ copy, parts }: CatalogReply): Promise<CatalogItem[] | null> {
  const items: CatalogItem[] = []
  const asked: (Promise<string | null> | undefined)[] = []
  for (let part = 0; part < parts; part++) {
    while (asked.length < Math.min(parts, part + PARTS_AHEAD)) {
      asked.push(yelto.catalogPart(copy, asked.length).catch(() => null))
    }
    const text = await asked[part]
    if (!text) return null
    const read: CatalogItem[] = JSON.parse(text)
    // Here it costs a moment for each part; at the first key of a search it would cost all of them.
    for (const item of read) searchText(item)
    items.push(...read)
  }
  return items
}

async function fetchCatalog(force: boolean): Promise<CatalogResult | undefined> {
  let reply = await ask(force)
  for (let copies = 1; reply; copies++) {
    const { catalog, source, fetchedAt, error, parts } = reply
    const items = parts > 0 ? await readParts(reply) : BUNDLED_CATALOG.items
    if (items) return { catalog: { ...catalog, items }, source, fetchedAt, ...(error && { error }) }
    if (copies === MAX_COPIES) return undefined
    reply = await ask(false)
  }
  return undefined
}

async function isCurrent({ catalog }: CatalogResult): Promise<boolean> {
  const stamp = await yelto.catalogStamp().catch(() => null)
  return !!stamp?.version && stamp.version === catalog.version
}

/** The catalog to show. It never fails: without an answer it is the built-in one. */
export async function loadCatalog(force = false): Promise<CatalogResult> {
  try {
    // Another load may end meanwhile, and leave nothing to keep.
    const known = force ? undefined : kept
    if (known && (await isCurrent(known))) return known
    const result = await fetchCatalog(force)
    if (result?.catalog.items.length) {
      kept = result.error ? undefined : result
      return result
    }
  } catch (error) {
    console.error('[library] каталог не получен:', error)
  }
  return BUILT_IN
}

const SOURCES: Readonly<Record<CatalogSource, string>> = {
  network: 'Каталог с сервера',
  disk: 'Каталог из локального кэша',
  bundled: 'Каталог из сборки (офлайн-снимок)',
}

/** Where the catalog on screen comes from. */
export function sourceNote({ catalog: { generatedAt, items }, source, error }: CatalogResult): string {
  const date = generatedAt && ` от ${generatedAt.slice(0, 10)}`
  const failure = error ? ` · обновить не удалось: ${error}` : ''
  return `${SOURCES[source]}${date} · ${items.length} ${plural(items.length, 'позиция', 'позиции', 'позиций')}${failure}`
}
