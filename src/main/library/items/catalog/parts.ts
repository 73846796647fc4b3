import type { CatalogHead, CatalogItem, LibraryCatalog } from '#shared/library/items'
import { mcpName, pluginName } from '../recipe.ts'

/** A part shares the way into a page with the terminals' output, and is parsed there between two keystrokes. */
const PART_CHARACTERS = 60_000

/** What look-ups need to know of an item without its text. */
export interface IndexEntry {
  id: string
  via: CatalogItem['install']['via']
  /** The name by which the agent programs know it, in lower case. */
  name: string
}

export interface CatalogPart {
  /** A JSON list of items, in UTF-8: tens of megabytes of text would burden every clean-up of the memory. */
  json: Uint8Array
  index: IndexEntry[]
}

/** A catalog as the main process holds it. */
export interface PackedCatalog {
  head: CatalogHead
  parts: CatalogPart[]
  /** The community's entries belong to it, and are asked for anew at each refresh. */
  community: boolean
}

const NAMES = { 'mcp-add-json': mcpName, plugin: pluginName, 'skill-copy': ({ slug }: CatalogItem) => slug }

const entryOf = (item: CatalogItem): IndexEntry => {
  const { via } = item.install
  return { id: item.id, via, name: NAMES[via](item).toLowerCase() }
}

export function* packParts({ items }: Pick<LibraryCatalog, 'items'>): Generator<CatalogPart> {
  let texts: string[] = []
  let index: IndexEntry[] = []
  let length = 0
  const part = (): CatalogPart => ({ json: new TextEncoder().encode(`[${texts.join(',')}]`), index })
  for (const item of items) {
    const text = JSON.stringify(item)
    if (length > 0 && length + text.length > PART_CHARACTERS) {
      yield part()
      texts = []
      index = []
      length = 0
    }
    texts.push(text)
    index.push(entryOf(item))
    length += text.length
  }
  if (texts.length > 0) yield part()
}

export const headOf = ({ items: _items, ...head }: LibraryCatalog): CatalogHead => head

export const partText = ({ json }: CatalogPart): string => new TextDecoder().decode(json)

export const itemsOf = (part: CatalogPart): CatalogItem[] => JSON.parse(partText(part))
