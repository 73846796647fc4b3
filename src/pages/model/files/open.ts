import { baseName } from '#pages/kit/format'
import { findPane } from '#pages/model/records'
import { gotoPane, useStore } from '#pages/model/workspaces'
import { showFile } from './shown.ts'

const trimmed = (folder: string): string => folder.replace(/[\\/]+$/, '')

/** Whether the path lies in the folder, however its letters are written. */
export function holds(root: string, path: string): boolean {
  const folder = trimmed(root) + (root.includes('\\') ? '\\' : '/')
  return root !== '' && path.toLowerCase().startsWith(folder.toLowerCase())
}

export interface FilePlace {
  line?: number
  /** The pane that names the file. */
  paneId?: string
  /** The project that it was named in: it gets a workspace if it has none. */
  root?: string
}

/** The workspace whose project the file belongs to, else `otherwise`, else a new one. */
export function homeOf(path: string, { paneId, root = '' }: FilePlace = {}, otherwise?: string): string {
  const { workspaces, createWorkspace } = useStore.getState()
  const home =
    (paneId && findPane(workspaces, paneId)?.workspace) ||
    workspaces.find((workspace) => holds(workspace.root, path)) ||
    workspaces.find(({ id }) => id === otherwise)
  return home?.id ?? createWorkspace({ name: baseName(trimmed(root)) || 'Файлы', root, panes: [] })
}

/** Shows a text file in a files pane of its project, at the line. */
export function openInFiles(path: string, place: FilePlace = {}): void {
  const workspaceId = homeOf(path, place)
  const { workspaces, addPane } = useStore.getState()
  const panes = workspaces.find(({ id }) => id === workspaceId)?.panes ?? []
  const paneId = panes.find(({ agent }) => agent === 'files')?.id ?? addPane(workspaceId, 'files', 'row')
  gotoPane(workspaceId, paneId)
  showFile(paneId, path, place.line)
}
