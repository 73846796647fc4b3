import { create } from 'zustand'
import { record } from '#pages/kit/system'
import { followChange, useStore } from '#pages/model/workspaces'
import { type EngineCard, type EngineProbe, LAPTOP, mergeEngines } from './cards.tsx'

/** Looking for programs starts some of them; a new one is rarely installed within a minute. */
const FRESH_MS = 60_000

interface EnginesStore {
  engines: readonly EngineCard[]
  loading: boolean
  /** When the last detection ended; 0 before the first. */
  checkedAt: number
  detect(force?: boolean): Promise<void>
}

async function probes(force: boolean): Promise<EngineProbe[]> {
  const { enginesDetect, depsCheck } = yelto
  if (enginesDetect) return enginesDetect({ force })
  const programs = await depsCheck?.()
  return (programs ?? []).map(({ name, found, version }) => ({ id: name, found, version }))
}

export const useEnginesStore = create<EnginesStore>()((set, get) => ({
  engines: mergeEngines(),
  loading: false,
  checkedAt: 0,
  async detect(force = false) {
    const { loading, checkedAt } = get()
    if (loading || (!force && checkedAt > 0 && Date.now() - checkedAt < FRESH_MS)) return
    set({ loading: true })
    try {
      set({ engines: mergeEngines(await probes(force)), checkedAt: Date.now() })
    } catch (error) {
      // What was known still holds; the next view that needs it asks again.
      console.warn('[engines] программы не проверены:', error)
    } finally {
      set({ loading: false })
    }
  },
}))

/** Adds a pane that runs the engine's command; answers its id, or the empty text. */
export function addEnginePane(workspaceId: string, { id, label, command }: EngineCard): string {
  return useStore.getState().addPane(workspaceId, 'custom', 'grid', command, label, undefined, { engineId: id })
}

/** False when there is no such engine. A program that wasn't found is started all the same: the pane shows why not. */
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
