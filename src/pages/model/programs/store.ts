import { create } from 'zustand'
import { type EngineCard, type EngineProbe, mergeEngines } from './cards.tsx'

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
  return (programs ?? []).map(({ name, found, version, install }) => ({ id: name, found, version, install }))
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
