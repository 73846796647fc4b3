import { isRecord } from '#shared/base'
import type { CatalogItem, LibraryCatalog } from '#shared/library/items'

const SCHEMA = 'yelto-library-catalog/'
const COMMUNITY_SCHEMA = 'yelto-library-catalog/1'
const COMMUNITY_PREFIX = 'community:'
const METHODS: readonly unknown[] = ['mcp-add-json', 'plugin', 'skill-copy']

const isName = (value: unknown): boolean => typeof value === 'string' && value !== ''
const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null
const asObject = (value: unknown): object => (isRecord(value) ? value : {})

/** What pages take for texts. One entry with something else there would keep them from showing all the others. */
const TEXTS: Readonly<Record<string, readonly string[]>> = {
  title: ['ru', 'en'],
  summary: ['ru', 'en'],
  description_md: ['ru', 'en'],
  vendor: ['name'],
  pins: ['version', 'gitSha', 'package'],
  safety: ['notes'],
  provenance: ['url', 'fetchedAt'],
}
const OWN_TEXTS = ['category', 'homepage', 'repo', 'license', 'promptText']

const hasTexts = (value: unknown, names: readonly string[]): boolean =>
  !isRecord(value) || names.every((name) => typeof (value[name] ?? '') === 'string')

const isReadable = (raw: Record<string, unknown>): boolean =>
  hasTexts(raw, OWN_TEXTS) &&
  Object.entries(TEXTS).every(([field, names]) => hasTexts(raw[field], names)) &&
  Array.isArray(raw.compatibility ?? []) &&
  (!Array.isArray(raw.inputs) || raw.inputs.every((input) => isRecord(input) && hasTexts(input, ['labelRu'])))

const validItem = (raw: unknown): boolean =>
  isRecord(raw) &&
  isName(raw.id) &&
  (raw.kind === 'mcp' || raw.kind === 'skill') &&
  isName(raw.slug) &&
  isObject(raw.title) &&
  isObject(raw.install) &&
  METHODS.includes((raw.install as { via?: unknown }).via) &&
  isReadable(raw)

const normalItem = (raw: Record<string, unknown>) =>
  ({
    ...raw,
    // Pages show pictures from nowhere else, and a monogram is better than a broken one.
    icon: typeof raw.icon === 'string' && raw.icon.startsWith('data:') ? raw.icon : null,
    tags: Array.isArray(raw.tags) ? raw.tags : [],
    inputs: Array.isArray(raw.inputs) ? raw.inputs : [],
    popularity: asObject(raw.popularity),
    pins: asObject(raw.pins),
  }) as unknown as CatalogItem

const normalItems = (raw: readonly unknown[]): CatalogItem[] =>
  raw.filter(validItem).map((item) => normalItem(item as Record<string, unknown>))

/** Nothing for a document that holds no catalog. */
export function normalizeCatalog(raw: unknown): LibraryCatalog | undefined {
  if (!isRecord(raw) || typeof raw.schema !== 'string' || !raw.schema.startsWith(SCHEMA)) return
  if (!Array.isArray(raw.items)) return
  const items = normalItems(raw.items)
  if (items.length === 0) return
  return {
    version: typeof raw.version === 'string' ? raw.version : '0',
    generatedAt: typeof raw.generatedAt === 'string' ? raw.generatedAt : '',
    schema: raw.schema,
    categories: Array.isArray(raw.categories) ? raw.categories.filter((entry) => typeof entry === 'string') : [],
    items,
  }
}

const isCommunity = ({ id }: CatalogItem): boolean => id.startsWith(COMMUNITY_PREFIX)

export const takesCommunity = ({ items }: LibraryCatalog): boolean => items.some((item) => item.provenance)

/** Replaces the community's entries; the very same catalog when `raw` is no document of theirs. */
export function withCommunity(catalog: LibraryCatalog, raw: unknown): LibraryCatalog {
  if (!isRecord(raw) || raw.schema !== COMMUNITY_SCHEMA || !Array.isArray(raw.items)) return catalog
  const added = normalItems(raw.items).filter(isCommunity)
  return { ...catalog, items: [...catalog.items.filter((item) => !isCommunity(item)), ...added] }
}

export const sameCommunity = (a: LibraryCatalog, b: LibraryCatalog): boolean =>
  JSON.stringify(a.items.filter(isCommunity)) === JSON.stringify(b.items.filter(isCommunity))
