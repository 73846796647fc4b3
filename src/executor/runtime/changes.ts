/** Tells which records have changed since an earlier look. They are never changed in place. */
export class Changes {
  revision = 0
  private readonly known = new Map<string, { record: object; revision: number }>()

  since<T extends { id: string }>(revision: number, kind: string, records: readonly T[]): T[] {
    return records.filter((record) => {
      const key = `${kind}:${record.id}`
      let entry = this.known.get(key)
      if (entry?.record !== record) {
        entry = { record, revision: ++this.revision }
        this.known.set(key, entry)
      }
      return entry.revision > revision
    })
  }
}
