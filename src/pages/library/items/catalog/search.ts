import type { CatalogItem } from '#shared/library/items'
import { programsWith } from '#shared/programs/harness'
import { itemName, type LibraryType, libraryType, popularityScore, ru } from './item.ts'

export interface Filter {
  type: LibraryType | 'all'
  /** An agent program, or "all". */
  agent: string
  /** Empty for all. */
  category: string
  query: string
}

const SKILL_AGENTS: readonly string[] = programsWith('skillsReach')

/** Servers and plugins are installed into Claude Code alone, skills for each program that reads them. */
const worksWith = ({ compatibility, install }: CatalogItem): readonly string[] =>
  compatibility ?? (install.via === 'skill-copy' ? SKILL_AGENTS : ['claude'])

const texts = new WeakMap<CatalogItem, string>()

/** What a search looks through, one text a line. Made once: each key goes through the whole catalog. */
export function searchText(item: CatalogItem): string {
  const known = texts.get(item)
  if (known !== undefined) return known
  const text = [itemName(item), ru(item.summary), item.vendor?.name ?? '', ...item.tags].join('\n').toLowerCase()
  texts.set(item, text)
  return text
}

/** An item with its text at hand: to look up 20,000 of them took longer than to search them. */
interface Searchable {
  item: CatalogItem
  text: string
  score: number
}

/** The most popular first; equals keep their order. */
export const byPopularity = (items: readonly CatalogItem[]): Searchable[] =>
  items
    .map((item) => ({ item, text: searchText(item), score: popularityScore(item) }))
    .sort((a, b) => b.score - a.score)

/** The items that pass, in their order, but the installed ones first. */
export function findItems(
  items: readonly Searchable[],
  { type, agent, category, query }: Filter,
  installed: ReadonlySet<string>,
): CatalogItem[] {
  const sought = query.trim().toLowerCase()
  const first: CatalogItem[] = []
  const others: CatalogItem[] = []
  for (const { item, text } of items) {
    if (type !== 'all' && libraryType(item) !== type) continue
    if (category && item.category !== category) continue
    if (agent !== 'all' && !worksWith(item).includes(agent)) continue
    if (sought && !text.includes(sought)) continue
    ;(installed.has(item.id) ? first : others).push(item)
  }
  return first.concat(others)
}

export function countTypes(items: readonly CatalogItem[]): ReadonlyMap<LibraryType | 'all', number> {
  const counts = new Map<LibraryType | 'all', number>([['all', items.length]])
  for (const item of items) {
    const type = libraryType(item)
    counts.set(type, (counts.get(type) ?? 0) + 1)
  }
  return counts
}

/** The categories that items of the type have, in the catalog's order. */
export function categoriesOf(
  items: readonly CatalogItem[],
  categories: readonly string[],
  type: Filter['type'],
): string[] {
  const present = new Set(items.flatMap((item) => (type === 'all' || libraryType(item) === type ? item.category : [])))
  return categories.filter((id) => present.has(id))
}
