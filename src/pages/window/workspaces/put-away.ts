import { askUser } from '#pages/kit/ui'
import { mayLeavePages } from '#pages/model/browser'
import { dropPreparedFolder } from '#pages/model/chats'
import { confirmArchive, runningIn } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { keepBegunTexts, unsentLine, unsentText } from '#pages/programs/terminal'
import { unsavedBelow } from '#pages/project/files'
import { unreleasedLines } from '#pages/project/git'
import type { Pane, Workspace } from '#shared/window/state'

/** Asks first when agents are at work in it. */
export async function archiveWorkspace(workspace: Workspace): Promise<void> {
  if ((await confirmArchive(workspace)) && (await mayPutAway(workspace.id))) await putAway(workspace.id, 'archive')
}

const findWorkspace = (id: string) => useStore.getState().workspaces.find((each) => each.id === id)

/**
 * To be asked before a workspace is put away: false when the user stays in one of its web pages, or wants to keep its own
 * window. That goes first: it would go on showing programs that have ended.
 */
export async function mayPutAway(id: string, byAgent = false): Promise<boolean> {
  if (!(await mayLeavePages(findWorkspace(id)?.panes ?? [], byAgent))) return false
  return !useStore.getState().poppedOut.includes(id) || yelto.dockWorkspace(id)
}

export async function putAway(id: string, how: 'archive' | 'remove'): Promise<void> {
  const { setWorkspaceArchived, removeWorkspace } = useStore.getState()
  const workspace = findWorkspace(id)
  if (how === 'archive') {
    await keepBegunTexts(workspace?.panes.map((pane) => pane.id) ?? [])
    setWorkspaceArchived(id, true)
  } else {
    removeWorkspace(id)
    if (workspace) dropPreparedFolder(workspace)
  }
}

/** What ends or goes with the panes, or stays where nobody would look for it. */
async function leftIn(panes: readonly Pane[]): Promise<string> {
  const unsent = panes.map(async (pane) => unsentLine(pane, await unsentText(pane.id)))
  const found = [unreleasedLines(panes.map(({ id }) => id)), runningIn(panes), ...unsent]
  const [unreleased, ...lines] = await Promise.all(found)
  return [lines.filter(Boolean).join('\n'), unreleased].filter(Boolean).join('\n\n')
}

export async function deleteWorkspace({ id, name, root, panes, folderSetupPending }: Workspace): Promise<void> {
  const ends = `Удалить воркспейс «${name}»? Все его терминалы закроются, а процессы (агенты) будут остановлены.`
  // One that was only prepared goes too, if it is empty.
  const isUnused = !root || (folderSetupPending && panes.length === 0)
  const question = isUnused ? ends : `${ends} Папка проекта останется на диске.`
  const text = [question, unsavedBelow(root)].filter(Boolean).join('\n\n')
  const more = leftIn(panes)
  const waiting = 'Проверяем, что ещё выполняется и всё ли выпущено. Это займёт несколько секунд.'
  const agreed = await askUser({ text, more, waiting, confirm: 'Удалить', danger: true })
  if (agreed && (await mayPutAway(id))) await putAway(id, 'remove')
}
