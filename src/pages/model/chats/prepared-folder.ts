import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { useChatMetas } from './metas.ts'

/**
 * Takes the folder away that was prepared for a workspace which doesn't need it any more, if nothing has come into it. A chat
 * that was begun there goes on in it.
 */
export function dropPreparedFolder({ root, folderSetupPending }: Pick<Workspace, 'root' | 'folderSetupPending'>): void {
  if (!folderSetupPending || !root) return
  const isUsed =
    useStore.getState().workspaces.some((other) => other.root === root) ||
    useChatMetas.getState().metas.some(({ cwd }) => cwd === root)
  if (!isUsed) yelto.fsRemoveEmpty(root).catch(() => {})
}
