import { create } from 'zustand'
import { useSettingsStore } from '#pages/model/settings'
import { isLimitVisible, type LimitItem, type LimitsSnapshot } from '#shared/programs/limits'

const MINUTE = 60_000

interface LimitsStore {
  snap?: LimitsSnapshot
  /** As of the last minute or snapshot: by this the gauges tell ages and times left. */
  now: number
}

export const useLimitsStore = create<LimitsStore>(() => ({ now: Date.now() }))

const show = (snap: LimitsSnapshot) => useLimitsStore.setState({ snap, now: Date.now() })

/** Looks for newer values than those shown. `all`: also for those that are not asked for while the application starts. */
export const refreshLimits = (all = false): Promise<void> =>
  // The next snapshot comes by itself.
  yelto.limitsGet(all).then(show, () => {})

/** Follows the limits until the returned function is called. */
export function initLimits(): () => void {
  void refreshLimits()
  const end = yelto.onLimitsChanged(show)
  const clock = setInterval(() => useLimitsStore.setState({ now: Date.now() }), MINUTE)
  return () => {
    end?.()
    clearInterval(clock)
  }
}

const NONE: readonly LimitItem[] = []

export function useVisibleLimits(): readonly LimitItem[] {
  const { limitsShow, limitsHidden } = useSettingsStore(({ settings }) => settings)
  const limits = useLimitsStore(({ snap }) => snap?.limits) ?? NONE
  return limitsShow ? limits.filter((item) => isLimitVisible(item, limitsHidden)) : NONE
}
