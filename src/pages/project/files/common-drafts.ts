import { shareValues } from '#pages/kit/system'
import { type Draft, isEdited, isUserActing, useFiles } from './documents.ts'

/**
 * All windows hold the drafts: a workspace that changes its window takes them along, and a file has one draft, wherever it
 * is open.
 */
export function shareDrafts(): () => void {
  const drafts = shareValues<Draft>('drafts', (path, draft) => useFiles.getState().takeOver(path, draft))
  const unsubscribe = useFiles.subscribe(({ docs }, before) => {
    for (const [path, doc] of docs === before.docs ? [] : Object.entries(docs)) {
      const { text, saved, mtime } = doc
      const old = before.docs[path]
      const isNew = text !== old?.text || saved !== old.saved || mtime !== old.mtime
      if (!isNew) continue
      if (isEdited(doc)) drafts.set(path, { text, saved, mtime }, !isUserActing())
      else if (old && isEdited(old)) drafts.set(path, undefined, !isUserActing())
    }
  })
  return () => {
    unsubscribe()
    drafts.end()
  }
}
