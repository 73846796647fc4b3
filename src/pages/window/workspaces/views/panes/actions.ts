import type { MenuEntry, MenuItem } from '#pages/kit/ui'
import type { Direction, Side } from '#pages/model/layout'
import type { Page } from '#pages/model/parts'
import { useStore, type WorkspaceStore } from '#pages/model/workspaces'
import { mayClosePane } from '#pages/project/git'
import type { Pane } from '#shared/window/state'
import { endPaneDrag, writePaneDrag } from '../drag/payload.ts'
import { neighbourAt } from './neighbour.ts'

const asking = new Set<string>()

/** Asks first when the pane's work is only in its copy of the project. */
export function closePane(workspaceId: string, paneId: string): void {
  if (asking.has(paneId)) return
  const may = mayClosePane(paneId)
  if (may === true) closeNow(workspaceId, paneId)
  else if (may) void closeAsked(workspaceId, paneId, may)
}

async function closeAsked(workspaceId: string, paneId: string, answer: Promise<boolean>) {
  asking.add(paneId)
  const isSure = await answer
  asking.delete(paneId)
  if (isSure) closeNow(workspaceId, paneId)
}

function closeNow(workspaceId: string, paneId: string): void {
  // The process first: a pane that is gone can't be asked for it any more.
  yelto.ptyKill(paneId)
  useStore.getState().removePane(workspaceId, paneId)
}

function splitPane(workspaceId: string, paneId: string, direction: Direction): void {
  const { setActivePane, addPane } = useStore.getState()
  setActivePane(workspaceId, paneId)
  addPane(workspaceId, 'shell', direction, undefined, undefined, undefined, { splits: direction })
}

/** Exchanges a pane with the one beside it. */
export function movePaneTo(workspaceId: string, paneId: string, side: Side): void {
  const { workspaces, movePane } = useStore.getState()
  const tree = workspaces.find(({ id }) => id === workspaceId)?.layout ?? null
  const neighbour = neighbourAt(tree, paneId, side)
  if (neighbour) movePane(workspaceId, paneId, neighbour, 'middle')
}

const isOnMainCanvas = ({ mainCanvasAuto, mainCanvasAutoSlots, mainCanvas }: WorkspaceStore, paneId: string) =>
  mainCanvasAuto ? mainCanvasAutoSlots.includes(paneId) : mainCanvas.some((item) => item.paneId === paneId)

export function mainCanvasItem(workspaceId: string, paneId: string): MenuItem {
  const { addToMainCanvas, removeFromMainCanvas, poppedOut } = useStore.getState()
  if (isOnMainCanvas(useStore.getState(), paneId)) {
    return { label: 'Убрать с главного холста', icon: 'grid', run: () => removeFromMainCanvas(paneId) }
  }
  const item: MenuItem = { label: 'На главный холст', icon: 'grid', run: () => addToMainCanvas(workspaceId, paneId) }
  // The main canvas takes no panes of a workspace that has a window of its own.
  if (poppedOut.includes(workspaceId)) return { ...item, disabled: 'Воркспейс открыт в отдельном окне' }
  return {
    ...item,
    tooltip: '➕ на главный холст (клик) или перетащите на «Главный холст»',
    drag: { start: (data) => writePaneDrag(data, { workspaceId, paneId }), end: endPaneDrag },
  }
}

export const splitItems = (workspaceId: string, paneId: string): MenuItem[] => [
  { label: 'Разделить вправо', icon: 'split-v', run: () => splitPane(workspaceId, paneId, 'row') },
  { label: 'Разделить вниз', icon: 'split-h', run: () => splitPane(workspaceId, paneId, 'column') },
]

/** What the features contribute for the pane, then the views' own entries. */
export function paneEntries(page: Page, workspaceId: string, pane: Pane, own: readonly MenuEntry[]): MenuEntry[] {
  const workspace = useStore.getState().workspaces.find(({ id }) => id === workspaceId)
  const groups = Object.values(page.paneMenu).sort((a, b) => a.order - b.order)
  const others = workspace ? groups.flatMap(({ items }) => items(workspace, pane)) : []
  return others.length > 0 ? [...others, 'separator', ...own] : [...own]
}
