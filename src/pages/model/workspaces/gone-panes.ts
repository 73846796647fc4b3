import { useStore } from './store.ts'

/** Calls `forget` with each pane that is no more, in whichever window it was closed. */
export function whenPanesGo(forget: (paneId: string) => void): () => void {
  return useStore.subscribe(({ workspaces }, before) => {
    if (workspaces === before.workspaces) return
    const present = new Set(workspaces.flatMap(({ panes }) => panes.map(({ id }) => id)))
    for (const { id } of before.workspaces.flatMap(({ panes }) => panes)) if (!present.has(id)) forget(id)
  })
}
