import { useMemo } from 'react'
import { create } from 'zustand'
import { messageOf } from '#shared/base'
import type { FsReadResult } from '#shared/project/files'

export interface FilesDoc {
  path: string
  /** The draft. */
  text: string
  /** As last read or written. */
  saved: string
  /** The version on disk that `saved` holds. */
  mtime: number
  binary?: boolean
  truncated?: boolean
  /** The user may not write it. */
  readOnly?: boolean
  loading?: boolean
  saving?: boolean
  /** The file changed on disk under the draft. */
  conflict?: boolean
  /** What stands there now; nothing when the file is gone, or is no text any more. */
  disk?: { text: string; mtime: number }
  /** What the last save by force wrote over. */
  replaced?: string
  error?: string
}

/** What another window needs to go on with an edit. */
export type Draft = Pick<FilesDoc, 'text' | 'saved' | 'mtime'>

interface FilesStore {
  /** By path, so that two panes with one file share one draft. */
  docs: Readonly<Record<string, FilesDoc>>
  /** The file as it is on disk now; a draft stays. */
  open(path: string): Promise<void>
  edit(path: string, text: string): void
  /** The user has seen how his text differs from what is on disk now, and wants it so: a save may take its place. */
  agree(path: string): void
  /** The draft as another window has it now; without one, what is on disk counts. */
  takeOver(path: string, draft: Draft | undefined): void
  /** `force` lets the disk's text replace an edited draft. Nothing else ever does. */
  reload(path: string, force?: boolean): Promise<void>
  /** `force` writes over what has changed on disk, as far as the user could see it. */
  save(path: string, force?: boolean): Promise<void>
  /** Back to what is on disk, if anything is. */
  discard(path: string): Promise<void>
  /** When the file has another text: a clean document takes it over, an edited one is marked as a conflict. */
  follow(path: string): Promise<void>
  /** Lets go of the other documents, except those that are edited or being read or written. */
  keepOnly(paths: ReadonlySet<string>): void
}

export const isEdited = ({ text, saved }: FilesDoc): boolean => text !== saved

const editedPaths = ({ docs }: Pick<FilesStore, 'docs'>): string =>
  Object.values(docs)
    .filter(isEdited)
    .map(({ path }) => path)
    .join('\0')

/** Changes only when an edit begins or ends, not with every key. */
export function useEditedPaths(): ReadonlySet<string> {
  const paths = useFiles(editedPaths)
  return useMemo(() => new Set(paths.split('\0')), [paths])
}

/** No file has this time; from some archives they come with 0. */
const NO_VERSION = -1
const NO_CONFLICT = { conflict: false, disk: undefined }

export const isRead = ({ mtime }: FilesDoc): boolean => mtime !== NO_VERSION

/** Saving a part of a file, or a text that was never read, would destroy the rest. */
export const isEditable = (doc: FilesDoc): boolean => !doc.binary && !doc.truncated && !doc.readOnly && isRead(doc)

export const isBusy = ({ loading, saving }: FilesDoc): boolean => Boolean(loading || saving)

let userActs = false

/** Asked while a document changes: whether the user does it here, or it follows from the disk or from another window. */
export const isUserActing = (): boolean => userActs

function asUser(change: () => void): void {
  userActs = true
  try {
    change()
  } finally {
    userActs = false
  }
}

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

  const docOf = (path: string): FilesDoc => get().docs[path] ?? { path, text: '', saved: '', mtime: NO_VERSION }
  const put = (doc: FilesDoc) => set(({ docs }) => ({ docs: { ...docs, [doc.path]: doc } }))
  const change = (path: string, fields: Partial<FilesDoc>) => put({ ...docOf(path), ...fields })

  /** The file has another version than the draft began with. Formatters and git often write the same text again. */
  const compare = async (path: string) => judge(path, await yelto.fsRead(path).catch(() => undefined))

  function judge(path: string, read: FsReadResult | undefined): void {
    const doc = docOf(path)
    if (!isEdited(doc) || doc.saving) return
    if (!read?.ok || read.text === undefined || read.truncated) {
      tried.set(path, read?.ok ? read.mtime : undefined)
      change(path, { conflict: true, disk: undefined })
    } else if (read.text === doc.saved || read.text === doc.text) {
      change(path, { saved: read.text, mtime: read.mtime, ...NO_CONFLICT, error: undefined })
    } else change(path, { conflict: true, disk: { text: read.text, mtime: read.mtime } })
  }

  /** The draft was saved or given up in another window. */
  async function letGo(path: string): Promise<void> {
    const given = docOf(path).text
    await get().reload(path, true)
    const { text, saved, error } = docOf(path)
    // What was typed meanwhile stays an edit.
    if (error && text === given) change(path, { text: saved, ...NO_CONFLICT })
  }

  async function catchUp(path: string): Promise<void> {
    const force = toSave.get(path)
    if (toSave.delete(path)) await get().save(path, force)
    if (toFollow.delete(path)) await get().follow(path)
  }

  return {
    docs: {},

    open(path) {
      const known = get().docs[path]
      // A right that was given meanwhile changes no time.
      return known && !known.readOnly ? get().follow(path) : get().reload(path)
    },

    edit(path, text) {
      const doc = docOf(path)
      if (!isEditable(doc)) return
      asUser(() => change(path, { text }))
      if (text === doc.disk?.text) get().agree(path)
    },

    agree(path) {
      const { disk } = docOf(path)
      if (disk) asUser(() => change(path, { saved: disk.text, mtime: disk.mtime, ...NO_CONFLICT, error: undefined }))
    },

    takeOver(path, draft) {
      if (draft) {
        // What is being read now would be taken for a change on disk.
        reads.set(path, (reads.get(path) ?? 0) + 1)
        put({ path, ...draft, saving: docOf(path).saving })
      } else if (isEdited(docOf(path))) void letGo(path)
    },

    async discard(path) {
      asUser(() => change(path, { text: docOf(path).saved, ...NO_CONFLICT }))
      await get().reload(path, true)
    },

    async reload(path, force = false) {
      const number = (reads.get(path) ?? 0) + 1
      reads.set(path, number)
      const before = docOf(path)
      change(path, { loading: true, error: undefined })
      const read = await yelto.fsRead(path).catch((error) => ({ ok: false as const, error: messageOf(error) }))
      if (reads.get(path) !== number) return
      if (!read?.ok) {
        // It may be back in a moment, with its old time.
        if (read && 'missing' in read && read.missing) tried.delete(path)
        change(path, { loading: false, error: read?.error || 'Чтение файлов недоступно' })
      } else if (isEdited(docOf(path)) && (docOf(path).text !== before.text || !force)) {
        change(path, { loading: false })
        judge(path, read)
      } else {
        const { text = '', mtime, binary, truncated, readOnly } = read
        put({ path, text, saved: text, mtime, binary, truncated, readOnly })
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
        .fsWrite(path, doc.text, force && doc.conflict ? doc.disk?.mtime : doc.mtime)
        .catch((error) => ({ ok: false as const, error: messageOf(error), conflict: doc.conflict }))
      // What was typed meanwhile stays an edit.
      if (written?.ok) {
        const fields = { saving: false, saved: doc.text, mtime: written.mtime, ...NO_CONFLICT }
        asUser(() => change(path, force ? { ...fields, replaced: doc.disk?.text } : fields))
      } else {
        change(path, { saving: false, conflict: written?.conflict, error: written?.error || 'Не удалось сохранить' })
        if (written?.conflict) {
          await compare(path)
          // It was the same text all the time.
          if (!docOf(path).conflict) await get().save(path)
        }
      }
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
        // A file that was moved away and back has its old time.
        const known = doc.conflict ? (doc.disk?.mtime ?? tried.get(path)) : doc.mtime
        if (version !== known) await compare(path)
      } else if (version !== (doc.error ? tried.get(path) : doc.mtime)) {
        tried.set(path, version)
        await get().reload(path)
      }
    },

    keepOnly(paths) {
      const all = Object.entries(get().docs)
      const kept = all.filter(([path, doc]) => paths.has(path) || isEdited(doc) || isBusy(doc))
      if (kept.length < all.length) set({ docs: Object.fromEntries(kept) })
    },
  }
})
