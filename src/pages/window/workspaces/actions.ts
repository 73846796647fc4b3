import { openFolder } from '#pages/kit/links'
import { isPopoutWindow, record } from '#pages/kit/system'
import { inCurrent, onVisible, workspaceInUse } from '#pages/model/actions'
import { showCodeScreen, useChromeStore, type WorkspaceModal } from '#pages/model/modes'
import type { PagePart } from '#pages/model/parts'
import { asksUser, useAgentStatusStore } from '#pages/model/statuses'
import { drawsWorkspace, gotoPane, useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { toggleLightTheme } from './chrome/light-theme.ts'
import { popOutWorkspace } from './counted.ts'
import { gotoAttention, isNotice, isOtherAttention, useAttention } from './views/attention/list.ts'
import { closePane } from './views/panes/actions.ts'

/** Goes round at both ends; an unknown place counts as the first. */
function neighbour<T>(items: readonly T[], index: number, delta: number): T | undefined {
  return items.at((Math.max(0, index) + delta) % items.length)
}

const stepPane = (delta: number) =>
  onVisible(({ id, panes }, active) => {
    if (panes.length < 2) return
    const next = neighbour(
      panes,
      panes.findIndex((pane) => pane.id === active),
      delta,
    )
    if (next) useStore.getState().setActivePane(id, next.id)
  })

const stepWorkspace = (delta: number) => () => {
  const { workspaces, activeWorkspaceId, setActiveWorkspace } = useStore.getState()
  const live = workspaces.filter(({ archived }) => !archived)
  if (live.length < 2) return
  const next = neighbour(
    live,
    live.findIndex(({ id }) => id === activeWorkspaceId),
    delta,
  )
  if (!next) return
  showCodeScreen()
  setActiveWorkspace(next.id)
}

/**
 * To the agent's pane that has asked longest, else to such a chat or phone, else to a pane whose turn has failed, last to
 * one that will go on by itself: at its limit it waits for hours. The palette, when none waits.
 */
function gotoWaiting(): void {
  const { statuses, plans } = useAgentStatusStore.getState()
  const waiting = useStore
    .getState()
    .workspaces.filter(({ archived }) => !archived)
    .flatMap(({ id, panes }) => panes.map((pane) => ({ workspaceId: id, paneId: pane.id, event: statuses[pane.id] })))
    .filter(({ event }) => event?.status === 'waiting')
    .sort((a, b) => (a.event?.ts ?? 0) - (b.event?.ts ?? 0))
  const [other] = useAttention
    .getState()
    .items.filter((item) => isOtherAttention(item, statuses) && !isNotice(item))
    .sort((a, b) => a.ts - b.ts)
  const failed = waiting.find(({ paneId }) => !plans[paneId]) ?? waiting[0]
  const pane = waiting.find(({ paneId }) => asksUser(paneId)) ?? (other ? undefined : failed)
  if (pane) gotoPane(pane.workspaceId, pane.paneId)
  else if (other) gotoAttention(other)
  else useChromeStore.getState().openPalette()
}

function popout({ id }: Workspace): void {
  if (isPopoutWindow()) {
    record('workspace_dock')
    void yelto.dockWorkspace(id)
  } else popOutWorkspace(id)
}

const dialog = (name: WorkspaceModal) => inCurrent(() => useChromeStore.getState().setWsModal(name))

export const WORKSPACE_ACTIONS: PagePart['actions'] = {
  'pane-next': stepPane(+1),
  'pane-prev': stepPane(-1),
  'pane-max': onVisible(({ id }, paneId) => paneId && useStore.getState().toggleMaximizedPane(id, paneId)),
  'pane-close': onVisible(({ id }, paneId) => paneId && drawsWorkspace(id) && closePane(id, paneId)),
  layout: onVisible(({ id, layoutMode }) =>
    useStore.getState().setLayoutMode(id, layoutMode === 'canvas' ? 'split' : 'canvas'),
  ),
  'layout-tile': onVisible(({ id, panes }) => panes.length > 0 && useStore.getState().fitWorkspacePanes(id)),

  'new-workspace': () => useStore.getState().openNewWorkspace(),
  'ws-next': stepWorkspace(+1),
  'ws-prev': stepWorkspace(-1),
  popout() {
    const workspace = workspaceInUse()
    if (workspace) popout(workspace)
  },
  folder() {
    const workspace = workspaceInUse()
    if (!workspace) return
    void openFolder(workspace.root)
    record('open_path_explorer')
  },
  sound: dialog('sound'),
  background: dialog('background'),

  sidebar: () => useChromeStore.getState().toggleSidebar(),
  attention: gotoWaiting,
  canvas() {
    showCodeScreen()
    useStore.getState().openMainCanvas()
  },
  theme: toggleLightTheme,
}
