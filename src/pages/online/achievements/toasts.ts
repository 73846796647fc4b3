import { create } from 'zustand'
import { isPopoutWindow } from '#pages/kit/system'
import type { Achievement } from '#shared/online/statistics'
import { useStatsStore } from './store.ts'

/** How long a toast shows. */
export const TOAST_MS = 6500
/** One step may unlock a whole row of achievements. */
const MAX_TOASTS = 6

export interface Toast {
  key: string
  ach: Achievement
}

interface ToastStore {
  /** Oldest first. */
  toasts: readonly Toast[]
  push(unlocked?: readonly Achievement[]): void
  dismiss(key: string): void
}

let pushed = 0

export const useToastStore = create<ToastStore>()((set, get) => ({
  toasts: [],
  push(unlocked) {
    if (!unlocked?.length) return
    const fresh = unlocked.map((ach) => ({ key: `toast-${++pushed}`, ach }))
    set({ toasts: [...get().toasts, ...fresh].slice(-MAX_TOASTS) })
  },
  dismiss: (key) => set({ toasts: get().toasts.filter((toast) => toast.key !== key) }),
}))

/** Makes a toast of everything that gets unlocked, in one window; the returned function ends it. */
export function initToasts(): () => void {
  if (isPopoutWindow()) return () => {}
  const end = yelto.onStatsUnlocked((unlocked) => {
    useToastStore.getState().push(unlocked)
    void useStatsStore.getState().load()
  })
  return () => end?.()
}
