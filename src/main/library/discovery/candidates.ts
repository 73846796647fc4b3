import { isRecord } from '#shared/base'
import type { CatalogItem, DiscoveryCandidate } from '#shared/library/items'
import { digestOf } from './digest.ts'

const QUERY = { shortest: 3, longest: 2000 }
const MOST = 30

/** Titles and tags are mostly English, questions Russian. */
const ENGLISH: readonly [stem: RegExp, words: string][] = [
  [/браузер|сайт|страниц/, 'browser playwright web'],
  [/баз[аыуе]|данных/, 'database sql postgres'],
  [/дизайн|интерфейс/, 'design frontend'],
  [/тест|проверк/, 'test testing'],
  [/документ/, 'document docs'],
  [/поиск/, 'search'],
]

const PINNED = /^[\da-f]{40}$/i

export function searchTerms(query: string): string[] {
  if (query.length > QUERY.longest || query.trim().length < QUERY.shortest) {
    throw new Error('Опишите нужную возможность (3–2000 символов)')
  }
  const asked = query.toLowerCase()
  const added = ENGLISH.filter(([stem]) => stem.test(asked)).map(([, words]) => words)
  return [...new Set([asked, ...added].join(' ').match(/[\p{L}\p{N}_-]{3,}/gu))]
}

/**
 * Whether the item can be tried and activated without the user's hands. What the library only shows can't. Of a recipe
 * only its kind was checked when the catalog came.
 */
function isAutomatic({ install, availability }: CatalogItem): boolean {
  if (availability === 'source-only') return false
  if (install.via === 'mcp-add-json') return isRecord(install.mcpJson)
  return install.via === 'skill-copy' && PINNED.test(install.source?.sha)
}

interface Hit {
  item: CatalogItem
  score: number
  matched: string[]
}

function hitOf(item: CatalogItem, terms: readonly string[]): Hit {
  const weighed: [text: string, weight: number][] = [
    [JSON.stringify(item.title), 5],
    [[item.category, ...item.tags].join(' '), 3],
    [JSON.stringify(item.summary ?? {}), 1],
  ]
  const hit: Hit = { item, score: 0, matched: [] }
  for (const [text, weight] of weighed) {
    const searched = text.toLowerCase()
    for (const term of terms.filter((each) => searched.includes(each))) {
      hit.score += weight
      hit.matched.push(term)
    }
  }
  return hit
}

/** Looks through a catalog part by part and keeps the best. */
export function createFinder(query: string) {
  const terms = searchTerms(query)
  let hits: Hit[] = []

  return {
    look(items: readonly CatalogItem[]) {
      const found = items.map((item) => hitOf(item, terms)).filter(({ score }) => score > 0)
      hits = [...hits, ...found]
        .sort((one, other) => other.score - one.score || one.item.id.localeCompare(other.item.id))
        .slice(0, MOST)
    },

    candidates: (): DiscoveryCandidate[] =>
      hits.map(({ item, score, matched }) => {
        const automatic = isAutomatic(item)
        const reason = automatic
          ? `Совпадения: ${terms.filter((term) => matched.includes(term)).join(', ')}`
          : 'Нужна ручная установка плагина или закреплённая версия'
        return { item, score, automatic, reason, digest: digestOf(item) }
      }),
  }
}
