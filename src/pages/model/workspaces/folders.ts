import { useShownWorkspace, useStore } from './store.ts'

/** The folders that the user works in, for whoever asks him for a project; `active` is the likeliest. */
export function useProjectFolders(): { roots: string[]; active: string } {
  const workspaces = useStore((state) => state.workspaces)
  const shown = useShownWorkspace()
  const roots = [...new Set(workspaces.flatMap(({ archived, root }) => (archived || !root ? [] : [root])))]
  return { roots, active: shown?.root || roots[0] || '' }
}
