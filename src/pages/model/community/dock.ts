import { create } from 'zustand'
import { ofWindow } from '#pages/kit/system'
import { objectOrEmpty } from '#shared/base'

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
/** In a narrower window it would take the room of what the user came for. */
const ROOMY = 1200

export const DOCK_WIDTHS = { least: 300, most: 720 }

const clampWidth = (width: number) => Math.min(Math.max(DOCK_WIDTHS.least, Math.round(width)), DOCK_WIDTHS.most)

function readDock(): Dock {
  const stored = objectOrEmpty(ofWindow.readJson(KEY))
  if (stored.pinned === undefined) void showAtFirst()
  return {
    pinned: stored.pinned === true,
    collapsed: stored.collapsed === true,
    width: clampWidth(Number(stored.width) || WIDTH),
    tab: stored.tab === 'games' ? 'games' : 'chat',
  }
}

/** Where no service is configured, nobody is shown an empty chat at the first start. */
async function showAtFirst() {
  const status = await yelto.rtStatus().catch(() => null)
  if (!status || (status.state === 'off' && status.reason)) return
  const { pin, collapse } = useCommunityDock.getState()
  pin(true)
  if (innerWidth < ROOMY) collapse(true)
}

/** The community beside the screens. Each window reads it at its start. */
export const useCommunityDock = create<DockStore>((set, get) => {
  function change(changed: Partial<Dock>) {
    set(changed)
    const { pinned, collapsed, width, tab } = get()
    ofWindow.write(KEY, JSON.stringify({ pinned, collapsed, width, tab }))
  }
  return {
    ...readDock(),
    pin: (pinned) => change(pinned ? { pinned, collapsed: false } : { pinned }),
    collapse: (collapsed) => change({ collapsed }),
    setWidth: (width) => change({ width: clampWidth(width) }),
    setTab: (tab) => change({ tab, collapsed: false }),
  }
})
