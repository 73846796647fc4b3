import { baseName } from '#pages/kit/format'
import { UNNAMED } from './screens.ts'
import { changeWorkspace } from './state.ts'
import { useStore } from './store.ts'

/** How prepared folders are called: nobody would recognise a workspace by that. */
const BY_ID = /^project-[0-9a-f]{8}(?:-|$)/

/** What tells it from the others: of those in prepared folders only the first has the usual name. */
function nameFor(id: string, folder: string): string {
  if (!BY_ID.test(folder)) return folder
  const { workspaces } = useStore.getState()
  if (workspaces.find(({ name }) => name === UNNAMED)?.id === id) return UNNAMED
  let number = 2
  while (workspaces.some(({ name }) => name === `${UNNAMED} ${number}`)) number++
  return `${UNNAMED} ${number}`
}

/** A workspace that has found its folder, or is worked in, is named like the folder, so that it can be told from the next. */
export function nameByFolder(): () => void {
  return useStore.subscribe(({ workspaces, persist }, earlier) => {
    if (workspaces === earlier.workspaces) return
    const next = workspaces.find(({ id, name, root, panes, folderSetupPending }) => {
      const isSettled = baseName(root) !== '' && (panes.length > 0 || !folderSetupPending)
      return name === UNNAMED && isSettled && nameFor(id, baseName(root)) !== UNNAMED
    })
    if (!next) return
    // This calls the next round, in which the others have their turn.
    changeWorkspace(useStore.setState, next.id, (workspace) => ({
      ...workspace,
      name: nameFor(next.id, baseName(next.root)),
    }))
    persist()
  })
}
