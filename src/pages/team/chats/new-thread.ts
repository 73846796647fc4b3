import { tellWhy } from '#pages/kit/ui'
import { useThreads } from '#pages/model/chats'
import { useShownWorkspace } from '#pages/model/workspaces'
import type { ChatEngineId } from '#shared/programs/chats'
import type { Workspace } from '#shared/window/state'

/** The workspace that new threads are offered for. */
export function useOpenWorkspace(): Workspace | undefined {
  const shown = useShownWorkspace()
  return shown?.archived ? undefined : shown
}

/** Without a workspace the thread gets a folder of its own. */
export function newThread(workspace?: Workspace, engine?: ChatEngineId): void {
  useThreads
    .getState()
    .create({ ...(workspace && { workspaceId: workspace.id, cwd: workspace.root }), ...(engine && { engine }) })
    .catch(tellWhy('Тред не создан'))
}
