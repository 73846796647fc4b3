import { create } from 'zustand'
import { objectOrEmpty } from '#shared/forms'

export type DockTab = 'chat' | 'games'

interface Dock {
  pinned: boolean
  collapsed: boolean
  width: number
  tab: DockTab
}

interface DockStore extends Dock {
  pin(on: boolean): void
  collapse(on: boolean): void
  setWidth(width: number): void
  setTab(tab: DockTab): void
}

const KEY = 'yelto_community_dock_v2'
const WIDTH = 360

const clampWidth = (width: number) => Math.min(Math.max(300, Math.round(width)), 720)

function readDock(): Dock {
  let stored: Record<string, unknown> = {}
  try {
    stored = objectOrEmpty(JSON.parse(localStorage.getItem(KEY) ?? '{}'))
  } catch {
    // An unreadable value is as good as none.
  }
  return {
    // Where no service is configured, nobody is shown an empty chat at the first start.
    pinned: stored.pinned === undefined ? yelto.rtConnect !== undefined : stored.pinned === true,
    collapsed: stored.collapsed === true,
    width: clampWidth(Number(stored.width) || WIDTH),
    tab: stored.tab === 'games' ? 'games' : 'chat',
  }
}

/** The community beside the screens. Each window reads it at its start. */
export const useCommunityDock = create<DockStore>((set, get) => {
  function change(changed: Partial<Dock>) {
    set(changed)
    const { pinned, collapsed, width, tab } = get()
    try {
      localStorage.setItem(KEY, JSON.stringify({ pinned, collapsed, width, tab }))
    } catch {
      // Without local storage it is just not kept.
    }
  }
  return {
    ...readDock(),
    pin: (pinned) => change(pinned ? { pinned, collapsed: false } : { pinned }),
    collapse: (collapsed) => change({ collapsed }),
    setWidth: (width) => change({ width: clampWidth(width) }),
    setTab: (tab) => change({ tab, collapsed: false }),
  }
})
