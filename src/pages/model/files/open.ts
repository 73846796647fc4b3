import { baseName } from '#pages/kit/format'
import { findPane } from '#pages/model/records'
import { gotoPane, shownWorkspaceId, useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { showFile } from './shown.ts'

const trimmed = (folder: string): string => folder.replace(/[\\/]+$/, '')

/** Whether the path lies in the folder, however its letters are written. */
export function holds(root: string, path: string): boolean {
  const unified = (written: string) => written.replaceAll('\\', '/').toLowerCase()
  return root !== '' && unified(path).startsWith(`${unified(trimmed(root))}/`)
}

export interface FilePlace {
  line?: number
  /** The pane that names the file. */
  paneId?: string
  /** The project that it was named in: it gets a workspace if it has none. */
  root?: string
}

/** The workspace whose project the path lies in. Of several it is the likeliest, and none of the archive while there is another. */
export function projectOf(path: string, likeliest = shownWorkspaceId()): Workspace | undefined {
  const found = useStore.getState().workspaces.filter(({ root }) => holds(root, path))
  const live = found.filter(({ archived }) => !archived)
  return live.find(({ id }) => id === likeliest) ?? live[0] ?? found[0]
}

/** The workspace whose project the file belongs to, the likeliest of several, else `otherwise`, else that of `root`, else a new one. */
export function homeOf(path: string, { paneId, root = '' }: FilePlace = {}, otherwise?: string): string {
  const { workspaces, createWorkspace } = useStore.getState()
  const home =
    (paneId && findPane(workspaces, paneId)?.workspace) ||
    projectOf(path, otherwise) ||
    workspaces.find(({ id }) => id === otherwise) ||
    // Each file beside the project would get another one.
    (root && projectOf(`${root}/`))
  return home ? home.id : createWorkspace({ name: baseName(trimmed(root)) || 'Файлы', root, panes: [] })
}

/** Shows a text file in a files pane of its project, at the line; one of no project in `otherwise`. */
export function openInFiles(path: string, place: FilePlace = {}, otherwise?: string): void {
  const workspaceId = homeOf(path, place, otherwise)
  const { workspaces, addPane } = useStore.getState()
  const panes = workspaces.find(({ id }) => id === workspaceId)?.panes ?? []
  const paneId = panes.find(({ agent }) => agent === 'files')?.id ?? addPane(workspaceId, 'files', 'row')
  gotoPane(workspaceId, paneId)
  showFile(paneId, path, place.line)
}
