import { askUser } from '#pages/kit/ui'
import { confirmArchive } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'

/** Asks first when agents are at work in it. */
export async function archiveWorkspace(workspace: Workspace): Promise<void> {
  if (await confirmArchive(workspace)) await putAway(workspace.id)
}

/**
 * Archives a workspace; false when the user wants to keep its own window, which goes first: it would go on showing
 * programs that have ended.
 */
export async function putAway(id: string): Promise<boolean> {
  const { setWorkspaceArchived, poppedOut } = useStore.getState()
  if (poppedOut.includes(id) && !(await yelto.dockWorkspace(id))) return false
  setWorkspaceArchived(id, true)
  return true
}

export async function deleteWorkspace({ id, name }: Workspace): Promise<void> {
  const text = `Удалить воркспейс «${name}»? Все его терминалы закроются, а процессы (агенты) будут остановлены.`
  if (await askUser({ text, confirm: 'Удалить', danger: true })) useStore.getState().removeWorkspace(id)
}
