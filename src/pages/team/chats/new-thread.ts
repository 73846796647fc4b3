import { tellWhy } from '#pages/kit/ui'
import { useThreads } from '#pages/model/chats'
import { isMissing } from '#pages/model/programs'
import { useShownWorkspace } from '#pages/model/workspaces'
import type { ChatEngineId } from '#shared/programs/chats'
import type { Workspace } from '#shared/window/state'

/** The workspace that new threads are offered for. */
export function useOpenWorkspace(): Workspace | undefined {
  const shown = useShownWorkspace()
  return shown?.archived ? undefined : shown
}

/** Who has only Codex begins with it. */
export const usualEngine = (): ChatEngineId => (isMissing('claude') && !isMissing('codex') ? 'codex' : 'claude')

/** Without a workspace the thread gets a folder of its own. */
export function newThread(workspace?: Workspace, engine = usualEngine()): void {
  useThreads
    .getState()
    .create({ engine, ...(workspace && { workspaceId: workspace.id, cwd: workspace.root }) })
    .catch(tellWhy('Тред не создан'))
}
