import type { CatalogItem, CatalogReply, CatalogResult } from '#shared/library/items'
import { type IndexEntry, itemsOf, type PackedCatalog, partText } from './parts.ts'

let copies = 0

/** One state of the catalog. Its items stay packed; only the part that holds the one wanted is parsed. */
export class CatalogCopy {
  private constructor(
    private readonly packed: PackedCatalog,
    /** Pages name it when they ask for its parts. */
    readonly id: number,
    readonly source: CatalogResult['source'],
    readonly fetchedAt: number,
    /** Why the last refresh failed. */
    readonly error?: string,
  ) {}

  static of(packed: PackedCatalog, source: CatalogResult['source'], fetchedAt: number): CatalogCopy {
    return new CatalogCopy(packed, ++copies, source, fetchedAt)
  }

  /** A copy with the same items. */
  with({ fetchedAt = this.fetchedAt, error }: { fetchedAt?: number; error?: string }): CatalogCopy {
    return new CatalogCopy(this.packed, this.id, this.source, fetchedAt, error)
  }

  get version(): string {
    return this.packed.head.version
  }

  get community(): boolean {
    return this.packed.community
  }

  find(id: string): CatalogItem | undefined {
    const part = this.packed.parts.find(({ index }) => index.some((entry) => entry.id === id))
    return part && itemsOf(part).find((item) => item.id === id)
  }

  /** What is known of all items without their texts, in the catalog's order. */
  *index(): Generator<IndexEntry> {
    for (const { index } of this.packed.parts) yield* index
  }

  /** All items, some at a time: other work gets its turn between them. */
  async *parts(): AsyncGenerator<CatalogItem[]> {
    for (const part of this.packed.parts) {
      yield itemsOf(part)
      await new Promise(setImmediate)
    }
  }

  partText(number: number): string | undefined {
    const part = this.packed.parts[number]
    return part && partText(part)
  }

  reply(): CatalogReply {
    const { packed, id, source, fetchedAt, error } = this
    const parts = source === 'bundled' ? 0 : packed.parts.length
    return { catalog: packed.head, copy: id, parts, source, fetchedAt, ...(error && { error }) }
  }
}
