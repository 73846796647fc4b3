import { create } from 'zustand'
import { messageOf } from '#shared/base'

export interface FilesDoc {
  path: string
  /** The draft. */
  text: string
  /** As last read or written. */
  saved: string
  /** The version on disk that `saved` holds; 0 until the file has been read. */
  mtime: number
  binary?: boolean
  truncated?: boolean
  loading?: boolean
  saving?: boolean
  /** The file changed on disk under the draft. */
  conflict?: boolean
  error?: string
}

/** What another window needs to go on with an edit. */
export type Draft = Pick<FilesDoc, 'text' | 'saved' | 'mtime'>

interface FilesStore {
  /** By path, so that two panes with one file share one draft. */
  docs: Readonly<Record<string, FilesDoc>>
  /** By pane: the path that it shows. */
  selected: Readonly<Record<string, string>>
  /** Shows a file in a files pane, as it is on disk now. */
  open(paneId: string, path: string): Promise<void>
  edit(path: string, text: string): void
  /** The draft as another window has it now; without one, what is on disk counts. */
  takeOver(path: string, draft: Draft | undefined): void
  /** `force` lets the disk's text replace an edited draft. Nothing else ever does. */
  reload(path: string, force?: boolean): Promise<void>
  /** `force` writes over what has changed on disk. */
  save(path: string, force?: boolean): Promise<void>
  /** When the file has another version: a clean document is read again, an edited one marked as a conflict. */
  follow(path: string): Promise<void>
}

export const isEdited = ({ text, saved }: FilesDoc): boolean => text !== saved

/** Saving a part of a file, or a text that was never read, would destroy the rest. */
export const isEditable = ({ binary, truncated, mtime }: FilesDoc): boolean => !binary && !truncated && mtime !== 0

export const isBusy = ({ loading, saving }: FilesDoc): boolean => Boolean(loading || saving)

/** Undefined for a file that is gone. */
async function versionOnDisk(path: string): Promise<number | undefined> {
  const facts = await yelto.fsStat(path)
  return facts?.exists ? (facts.targetMtime ?? facts.mtime) : undefined
}

export const useFiles = create<FilesStore>()((set, get) => {
  /** By path: the number of the latest read, which alone counts. */
  const reads = new Map<string, number>()
  /** Changed on disk during a read or write, whose answer may be older than that change. */
  const toFollow = new Set<string>()
  /** By path: whether by force. The user saved what he had typed during a read or write. */
  const toSave = new Map<string, boolean>()
  /** By path: the version last read unasked. One that cannot be read is not tried again at every change nearby. */
  const tried = new Map<string, number | undefined>()

  const docOf = (path: string): FilesDoc => get().docs[path] ?? { path, text: '', saved: '', mtime: 0 }
  const put = (doc: FilesDoc) => set(({ docs }) => ({ docs: { ...docs, [doc.path]: doc } }))
  const change = (path: string, fields: Partial<FilesDoc>) => put({ ...docOf(path), ...fields })
  async function catchUp(path: string): Promise<void> {
    const force = toSave.get(path)
    if (toSave.delete(path)) await get().save(path, force)
    if (toFollow.delete(path)) await get().follow(path)
  }

  return {
    docs: {},
    selected: {},

    open(paneId, path) {
      set(({ selected }) => ({ selected: { ...selected, [paneId]: path } }))
      return get().docs[path] ? get().follow(path) : get().reload(path)
    },

    edit(path, text) {
      if (isEditable(docOf(path))) change(path, { text })
    },

    takeOver(path, draft) {
      if (draft) {
        // What is being read now would be taken for a change on disk.
        reads.set(path, (reads.get(path) ?? 0) + 1)
        put({ path, ...draft, saving: docOf(path).saving })
      } else if (isEdited(docOf(path))) void get().reload(path, true)
    },

    async reload(path, force = false) {
      const number = (reads.get(path) ?? 0) + 1
      reads.set(path, number)
      const before = docOf(path)
      change(path, { loading: true, error: undefined })
      const read = await yelto.fsRead(path).catch((error) => ({ ok: false as const, error: messageOf(error) }))
      if (reads.get(path) !== number) return
      if (!read?.ok) {
        change(path, { loading: false, error: read?.error || 'Чтение файлов недоступно' })
      } else if (docOf(path).text !== before.text || (!force && isEdited(before))) {
        change(path, { loading: false, conflict: true })
      } else {
        const { text = '', mtime, binary, truncated } = read
        put({ path, text, saved: text, mtime, binary, truncated })
      }
      await catchUp(path)
    },

    async save(path, force = false) {
      const doc = docOf(path)
      if (!isEditable(doc) || !isEdited(doc)) return
      if (isBusy(doc)) {
        toSave.set(path, force)
        return
      }
      change(path, { saving: true, error: undefined })
      const written = await yelto
        .fsWrite(path, doc.text, force ? undefined : doc.mtime)
        .catch((error) => ({ ok: false as const, error: messageOf(error), conflict: doc.conflict }))
      // What was typed meanwhile stays an edit.
      if (written?.ok) change(path, { saving: false, saved: doc.text, mtime: written.mtime, conflict: false })
      else change(path, { saving: false, conflict: written?.conflict, error: written?.error || 'Не удалось сохранить' })
      await catchUp(path)
    },

    async follow(path) {
      const asked = docOf(path).mtime
      // Without an answer nothing is known; a save still tests the version itself.
      const version = await versionOnDisk(path).catch(() => asked)
      const doc = docOf(path)
      if (isBusy(doc)) toFollow.add(path)
      else if (doc.mtime !== asked) await get().follow(path)
      else if (isEdited(doc)) {
        if (version !== doc.mtime) change(path, { conflict: true })
      } else if (version !== (doc.error ? tried.get(path) : doc.mtime)) {
        tried.set(path, version)
        await get().reload(path)
      }
    },
  }
})
