import { baseName } from '#pages/kit/format'
import { UNNAMED } from './screens.ts'
import { changeWorkspace } from './state.ts'
import { useStore } from './store.ts'

/** How prepared folders were called once: nobody would recognise a workspace by that. */
const BY_ID = /^project-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-/

/** A workspace that has found its folder, or is worked in, is named like the folder, so that it can be told from the next. */
export function nameByFolder(): () => void {
  return useStore.subscribe(({ workspaces, persist }, earlier) => {
    if (workspaces === earlier.workspaces) return
    for (const { id, name, root, panes, folderSetupPending } of workspaces) {
      const folder = baseName(root)
      const isSettled = root !== '' && (panes.length > 0 || !folderSetupPending)
      if (name !== UNNAMED || !isSettled || !folder || folder === UNNAMED || BY_ID.test(folder)) continue
      changeWorkspace(useStore.setState, id, (workspace) => ({ ...workspace, name: folder }))
      persist()
    }
  })
}
