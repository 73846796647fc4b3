import { folderKey } from '#shared/base'
import type { Workspace } from '#shared/window/state'
import { useShownWorkspace, useStore } from './store.ts'

/** The folders that the user works in, for whoever asks him for a project; `active` is the likeliest. */
export function useProjectFolders(): { roots: string[]; active: string } {
  const workspaces = useStore((state) => state.workspaces)
  const shown = useShownWorkspace()
  const roots = [...new Set(workspaces.flatMap(({ archived, root }) => (archived || !root ? [] : [root])))]
  return { roots, active: shown?.root || roots[0] || '' }
}

/** A workspace that works in the folder or below it, itself or in one of its panes. */
export function workspaceWithin(folder: string): Workspace | undefined {
  const isWithin = (path = '') => `${folderKey(path)}/`.startsWith(`${folderKey(folder)}/`)
  return useStore.getState().workspaces.find(({ root, panes }) => [root, ...panes.map(({ cwd }) => cwd)].some(isWithin))
}
