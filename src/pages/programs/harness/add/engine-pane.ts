import { record } from '#pages/kit/system'
import { type EngineCard, LAPTOP, useEnginesStore } from '#pages/model/programs'
import { followChange, useStore } from '#pages/model/workspaces'

/** Adds a pane that runs the engine's command; answers its id, or the empty text. */
export function addEnginePane(workspaceId: string, { id, label, command }: EngineCard): string {
  return useStore.getState().addPane(workspaceId, 'custom', 'grid', command, label, undefined, { engineId: id })
}

/** False when there is no such engine. A program that wasn't found is started all the same: the pane helps to install it. */
export function launchEnginePane(workspaceId: string, engineId: string): boolean {
  const engine = useEnginesStore.getState().engines.find(({ id }) => id === engineId)
  if (!engine) return false
  addEnginePane(workspaceId, engine)
  followChange(workspaceId)
  record('engine_pane_added', { id: engineId })
  return true
}

/** The laptop's subscription, once its launcher was found. */
export function useLaptopEngine(): { launch(workspaceId: string): void } | undefined {
  const found = useEnginesStore(({ engines }) => engines.some(({ id }) => id === LAPTOP))
  return found ? laptop : undefined
}

const laptop = { launch: (workspaceId: string) => void launchEnginePane(workspaceId, LAPTOP) }
