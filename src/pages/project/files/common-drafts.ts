import { shareValues } from '#pages/kit/system'
import { type Draft, isEdited, useFiles } from './documents.ts'

/**
 * All windows hold the drafts, and know which file a pane shows: a workspace that changes its window takes them along, and a
 * file has one draft, wherever it is open.
 */
export function shareDrafts(): () => void {
  const drafts = shareValues<Draft>('drafts', (path, draft) => useFiles.getState().takeOver(path, draft))
  const shown = shareValues<string>('shown-files', (paneId, path) =>
    useFiles.setState(({ selected }) => ({ selected: { ...selected, [paneId]: path ?? '' } })),
  )
  const unsubscribe = useFiles.subscribe(({ docs, selected }, before) => {
    for (const [path, doc] of docs === before.docs ? [] : Object.entries(docs)) {
      const { text, saved, mtime } = doc
      const old = before.docs[path]
      const isNew = text !== old?.text || saved !== old.saved || mtime !== old.mtime
      if (!isNew) continue
      if (isEdited(doc)) drafts.set(path, { text, saved, mtime })
      else if (old && isEdited(old)) drafts.set(path, undefined)
    }
    for (const [paneId, path] of selected === before.selected ? [] : Object.entries(selected)) {
      if (path !== before.selected[paneId]) shown.set(paneId, path)
    }
  })
  return () => {
    unsubscribe()
    drafts.end()
    shown.end()
  }
}
