import { askUser } from '#pages/kit/ui'
import { mayLeavePages } from '#pages/model/browser'
import { dropPreparedFolder } from '#pages/model/chats'
import { confirmArchive } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { keepBegunTexts } from '#pages/programs/terminal'
import { unsavedBelow } from '#pages/project/files'
import { unreleasedLines } from '#pages/project/git'
import type { Workspace } from '#shared/window/state'

/** Asks first when agents are at work in it. */
export async function archiveWorkspace(workspace: Workspace): Promise<void> {
  if (await confirmArchive(workspace)) await putAway(workspace.id, 'archive')
}

/**
 * Archives or removes a workspace; false when the user stays in one of its web pages, or wants to keep its own window. That
 * goes first: it would go on showing programs that have ended.
 */
export async function putAway(id: string, how: 'archive' | 'remove'): Promise<boolean> {
  const { workspaces, setWorkspaceArchived, removeWorkspace, poppedOut } = useStore.getState()
  const workspace = workspaces.find((each) => each.id === id)
  if (workspace && !(await mayLeavePages(workspace.panes))) return false
  if (poppedOut.includes(id) && !(await yelto.dockWorkspace(id))) return false
  if (how === 'archive') {
    await keepBegunTexts(workspace?.panes.map((pane) => pane.id) ?? [])
    setWorkspaceArchived(id, true)
  } else {
    removeWorkspace(id)
    if (workspace) dropPreparedFolder(workspace)
  }
  return true
}

export async function deleteWorkspace({ id, name, root, panes, folderSetupPending }: Workspace): Promise<void> {
  const ends = `Удалить воркспейс «${name}»? Все его терминалы закроются, а процессы (агенты) будут остановлены.`
  // One that was only prepared goes too, if it is empty.
  const isUnused = !root || (folderSetupPending && panes.length === 0)
  const question = isUnused ? ends : `${ends} Папка проекта останется на диске.`
  const text = [question, unsavedBelow(root)].filter(Boolean).join('\n\n')
  const more = unreleasedLines(panes.map((pane) => pane.id))
  const waiting = 'Проверяем, нет ли невыпущенной работы. Это займёт несколько секунд.'
  if (await askUser({ text, more, waiting, confirm: 'Удалить', danger: true })) await putAway(id, 'remove')
}
