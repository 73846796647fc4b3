import type { Workspace } from '#shared/window/state'
import { useShownWorkspace, useStore } from './store.ts'

/** The folders that the user works in, for whoever asks him for a project; `active` is the likeliest. */
export function useProjectFolders(): { roots: string[]; active: string } {
  const workspaces = useStore((state) => state.workspaces)
  const shown = useShownWorkspace()
  const roots = [...new Set(workspaces.flatMap(({ archived, root }) => (archived || !root ? [] : [root])))]
  return { roots, active: shown?.root || roots[0] || '' }
}

/** Takes the folder away that was prepared for a workspace which doesn't need it any more, if nothing has come into it. */
export function dropPreparedFolder({ id, root, folderSetupPending }: Workspace): void {
  const isShared = useStore.getState().workspaces.some((other) => other.id !== id && other.root === root)
  if (folderSetupPending && root && !isShared) yelto.fsRemoveEmpty(root).catch(() => {})
}
