import { create } from 'zustand'
import type { StatsSnapshot } from '#shared/online/statistics'

interface StatsStore {
  snapshot: StatsSnapshot | undefined
  loading: boolean
  /** Never rejects; after a failure the last snapshot stays. */
  load(): Promise<void>
}

export const useStatsStore = create<StatsStore>()((set, get) => ({
  snapshot: undefined,
  loading: false,
  async load() {
    set({ loading: true })
    try {
      set({ snapshot: (await yelto.statsGet()) ?? get().snapshot, loading: false })
    } catch (error) {
      console.error('[stats] не удалось получить снимок статистики:', error)
      set({ loading: false })
    }
  },
}))

export const useAchievementsOpen = create<boolean>()(() => false)

export const openAchievements = (): void => useAchievementsOpen.setState(true)
