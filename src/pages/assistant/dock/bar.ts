import { create } from 'zustand'
import { ofApplication } from '#pages/kit/system'
import { objectOrEmpty, without } from '#shared/base'

function read(): Record<string, true> {
  const stored = Object.entries(objectOrEmpty(ofApplication.readJson('yelto.yeltBar')))
  return Object.fromEntries(stored.flatMap(([id, on]) => (on === true ? [[id, on]] : [])))
}

interface BarStore {
  /** The workspaces that keep the agent's task line at their foot. */
  on: Readonly<Record<string, true>>
  /** How many task boxes are on screen. */
  shown: number
  set(workspaceId: string, on: boolean): void
  toggle(workspaceId: string): void
  /** Answers what ends it. */
  show(): () => void
}

export const useYeltBar = create<BarStore>()((set, get) => ({
  on: read(),
  shown: 0,
  set(workspaceId, on) {
    if (!workspaceId || on === (get().on[workspaceId] === true)) return
    const rest = without(read(), workspaceId)
    const next = on ? { ...rest, [workspaceId]: true as const } : rest
    ofApplication.write('yelto.yeltBar', JSON.stringify(next))
    set({ on: next })
  },
  toggle: (workspaceId) => get().set(workspaceId, !get().on[workspaceId]),
  show() {
    let held = true
    set(({ shown }) => ({ shown: shown + 1 }))
    return () => {
      if (held) set(({ shown }) => ({ shown: shown - 1 }))
      held = false
    }
  },
}))

ofApplication.follow(['yelto.yeltBar'], () => useYeltBar.setState({ on: read() }))
