interface Item {
  id: string
}

/** A record that is new, changed, or gone when there is none. */
export interface Change<Kind extends string> {
  kind: Kind
  id: string
  record?: Item
  revision: number
}

/** Tells which records have changed since an earlier look. They are never changed in place. */
export class Changes<Kind extends string> {
  private revision = 0
  private readonly known = new Map<string, Change<Kind>>()

  /** The earliest change comes first, so that whoever takes a part of them can go on from its last revision. */
  since(revision: number, lists: Readonly<Record<Kind, readonly Item[]>>): Change<Kind>[] {
    const kinds = Object.keys(lists) as Kind[]
    const present = new Set<string>()
    for (const kind of kinds) {
      for (const record of lists[kind]) {
        const { id } = record
        present.add(`${kind}:${id}`)
        if (this.known.get(`${kind}:${id}`)?.record !== record) this.note({ kind, id, record })
      }
    }
    for (const [key, { kind, id, record }] of [...this.known]) if (record && !present.has(key)) this.note({ kind, id })
    return [...this.known.values()].filter((change) => change.revision > revision)
  }

  private note(change: Omit<Change<Kind>, 'revision'>) {
    const key = `${change.kind}:${change.id}`
    this.known.delete(key) // the map is in the order of the changes
    this.known.set(key, { ...change, revision: ++this.revision })
  }
}
