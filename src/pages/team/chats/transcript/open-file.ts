import { baseName } from '#pages/kit/format'
import { isMediaPath, splitLineSuffix, viewerKind, withDecoded } from '#pages/kit/links'
import { knows } from '#pages/kit/system'
import { openLink } from '#pages/model/browser'
import { gotoPane, shownWorkspaceId, useStore } from '#pages/model/workspaces'
import { useFiles } from '#pages/project/files'
import { showMedia } from '#pages/project/media'

function holds(root: string, path: string): boolean {
  const folder = root.replace(/[\\/]+$/, '') + (root.includes('\\') ? '\\' : '/')
  return root !== '' && path.toLowerCase().startsWith(folder.toLowerCase())
}

/** Agents like to name a line of the file too, and a link's target can hold a blank only in its escaped form. */
async function resolve(text: string, root: string) {
  const file = splitLineSuffix(text.replace(/#L\d+(?:-L?\d+)?$/, '')).text
  for (const reading of new Set([text, file].flatMap(withDecoded))) {
    // What can't be looked at is treated like what is not there.
    const found = await yelto.pathResolve(reading, root).catch(() => undefined)
    if (found?.exists) return found
  }
  return undefined
}

/** Opens a web address from a chat; the browser pane for it belongs to the chat's project. */
export function openPage(url: string, root: string, invert: boolean): void {
  const { workspaces } = useStore.getState()
  openLink(url, { workspaceId: workspaces.find((workspace) => holds(workspace.root, `${root}/`))?.id, invert })
}

/** Shows what a file link in a chat leads to: in a pane where there is one for it, else by the system. */
export async function openFile(text: string, root: string): Promise<void> {
  const found = await resolve(text, root)
  if (!found) return
  const { path, isDir, mtimeMs } = found
  const viewable = !isDir && viewerKind(path) !== undefined
  if (isDir || (!viewable && isMediaPath(path)) || !knows('fsRead')) {
    await yelto.openPath(path)
    return
  }

  const { workspaces, createWorkspace, addPane } = useStore.getState()
  const home =
    workspaces.find((workspace) => holds(workspace.root, path)) ??
    workspaces.find(({ id }) => viewable && id === shownWorkspaceId())
  const workspaceId =
    home?.id ?? createWorkspace({ name: baseName(root.replace(/[\\/]+$/, '')) || 'Файлы', root, panes: [] })
  if (viewable) {
    showMedia(workspaceId, [{ path, mtimeMs }], { focus: true })
    return
  }
  const paneId = home?.panes.find(({ agent }) => agent === 'files')?.id ?? addPane(workspaceId, 'files', 'row')
  gotoPane(workspaceId, paneId)
  void useFiles.getState().open(paneId, path)
}
