import { askUser } from '#pages/kit/ui'
import { confirmArchive } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'

/** Asks first when agents are at work in it. */
export async function archiveWorkspace(workspace: Workspace): Promise<void> {
  if (!(await confirmArchive(workspace))) return
  const { setWorkspaceArchived, poppedOut } = useStore.getState()
  setWorkspaceArchived(workspace.id, true)
  // The workspace's own window would go on showing programs that have ended.
  if (poppedOut.includes(workspace.id)) void yelto.dockWorkspace(workspace.id)
}

export async function deleteWorkspace({ id, name }: Workspace): Promise<void> {
  const text = `Удалить воркспейс «${name}»? Все его терминалы закроются, а процессы (агенты) будут остановлены.`
  if (await askUser({ text, confirm: 'Удалить', danger: true })) useStore.getState().removeWorkspace(id)
}
