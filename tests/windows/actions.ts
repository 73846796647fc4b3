import type { Pane, Workspace } from '#shared/window/state'
import type { WorkspaceStore } from '../../src/pages/model/workspaces/state.ts'

/** What an action of the user may be about; any of it may be missing by now. */
export interface Chosen {
  workspace: Workspace
  pane: Pane
  /** Another pane of the workspace, or the same one. */
  other: Pane
  otherWorkspace: Workspace
  /** Never the same twice. */
  text: string
  number: number
  yes: boolean
}

type Actions = {
  [Name in keyof WorkspaceStore as WorkspaceStore[Name] extends (...values: never[]) => unknown ? Name : never]:
    | ((store: WorkspaceStore, chosen: Chosen) => unknown)
    | 'not a user'
}

const SIDES = ['left', 'right', 'top', 'bottom'] as const

/** Every action of the store, so that a new one has its place here. */
export const ACTIONS: Actions = {
  init: 'not a user',
  persist: (store) => store.persist(),
  applyExternalState: 'not a user',
  setPoppedOut: 'not a user',
  markPaneUsed: (store, { pane, yes }) => store.markPaneUsed(pane.id, { force: yes }),

  openDashboard: (store) => store.openDashboard(),
  openNewWorkspace: (store) => store.openNewWorkspace(),
  openLibrary: (store) => store.openLibrary(),
  openHosting: (store) => store.openHosting(),
  openMessenger: (store) => store.openMessenger(),
  openGames: (store) => store.openGames(),
  openGlobalAgent: (store) => store.openGlobalAgent(),
  openMainCanvas: (store) => store.openMainCanvas(),

  addWorkspace: (store, { text }) => store.addWorkspace(text, `/${text}`),
  createWorkspace: (store, { text }) =>
    store.createWorkspace({ name: text, root: `/${text}`, panes: [{ agent: 'claude' }, { agent: 'browser' }] }),
  removeWorkspace: (store, { workspace }) => store.removeWorkspace(workspace.id),
  setWorkspaceArchived: (store, { workspace, yes }) => store.setWorkspaceArchived(workspace.id, yes),
  setActiveWorkspace: (store, { workspace }) => store.setActiveWorkspace(workspace.id),
  setWorkspaceRoot: (store, { workspace, text, yes }) => store.setWorkspaceRoot(workspace.id, `/${text}`, yes),
  renameWorkspace: (store, { workspace, text }) => store.renameWorkspace(workspace.id, text),
  setWorkspaceEmoji: (store, { workspace, text }) => store.setWorkspaceEmoji(workspace.id, text),
  setWorkspaceColors: (store, { workspace, text, yes }) =>
    store.setWorkspaceColors(workspace.id, yes ? { nameColor: text } : { selColor: text }),
  moveWorkspace: (store, { workspace, otherWorkspace, yes }) =>
    store.moveWorkspace(workspace.id, otherWorkspace.id, yes ? 'before' : 'after'),
  setLayoutMode: (store, { workspace, yes }) => store.setLayoutMode(workspace.id, yes ? 'canvas' : 'split'),
  setWorkspaceSound: (store, { workspace, text }) => store.setWorkspaceSound(workspace.id, text),
  setWorkspaceParallel: (store, { workspace, yes }) => store.setWorkspaceParallel(workspace.id, yes),
  setWorkspaceBackground: (store, { workspace, text }) => store.setWorkspaceBackground(workspace.id, text),
  setWorkspaceBrowserProfile: (store, { workspace, text }) => store.setWorkspaceBrowserProfile(workspace.id, text),

  addPane: (store, { workspace, yes }) => store.addPane(workspace.id, yes ? 'claude' : 'shell'),
  removePane: (store, { workspace, pane }) => store.removePane(workspace.id, pane.id),
  openAgentSession: (store, { workspace, pane, text, yes }) =>
    store.openAgentSession(workspace.id, 'claude', yes && pane.agentSessionId ? pane.agentSessionId : text),
  openClaudeSession: (store, { workspace, text }) => store.openClaudeSession(workspace.id, text),
  addWorktreePanes: (store, { workspace, text, yes }) =>
    store.addWorktreePanes(workspace.id, 'claude', [{ cwd: `/copies/${text}` }, { cwd: `/copies/${text}/b` }], yes),
  removePanesUnderCwd: (store, { workspace, pane }) => store.removePanesUnderCwd(workspace.id, pane.cwd ?? '/none'),

  switchPaneAgent: (store, { workspace, pane, yes }) =>
    store.switchPaneAgent(workspace.id, pane.id, yes ? 'codex' : 'claude'),
  setPaneAgentOpts: (store, { workspace, pane, text }) =>
    store.setPaneAgentOpts(workspace.id, pane.id, { model: text }),
  bindCodexSession: (store, { pane }) => store.bindCodexSession(pane.id, crypto.randomUUID()),
  setPaneConversation: (store, { pane, text }) => store.setPaneConversation(pane.id, text),
  autoTitlePane: (store, { workspace, pane, text }) => store.autoTitlePane(workspace.id, pane.id, text),
  renamePane: (store, { workspace, pane, text }) => store.renamePane(workspace.id, pane.id, text),
  setPaneSound: (store, { workspace, pane, text }) => store.setPaneSound(workspace.id, pane.id, text),
  setPaneCwd: (store, { pane, text }) => store.setPaneCwd(pane.id, `/copies/${text}`),
  setPaneBrowserProfile: (store, { workspace, pane, text }) => store.setPaneBrowserProfile(workspace.id, pane.id, text),
  setPaneBrowserTabs: (store, { workspace, pane, text }) =>
    store.setPaneBrowserTabs(workspace.id, pane.id, [{ url: text }], 0),
  setPaneMedia: (store, { workspace, pane, text }) =>
    store.setPaneMedia(workspace.id, pane.id, { items: [{ path: text }], index: 0 }),

  setActivePane: (store, { workspace, pane }) => store.setActivePane(workspace.id, pane.id),
  gotoWorkspace: (store, { workspace }) => store.gotoWorkspace(workspace.id),
  gotoPane: (store, { workspace, pane }) => store.gotoPane(workspace.id, pane.id),
  toggleMaximizedPane: (store, { workspace, pane }) => store.toggleMaximizedPane(workspace.id, pane.id),
  movePane: (store, { workspace, pane, other, number }) =>
    store.movePane(workspace.id, pane.id, other.id, SIDES[number % SIDES.length]!),
  fitWorkspacePanes: (store, { workspace }) => store.fitWorkspacePanes(workspace.id),
  refitTiledCanvas: (store, { workspace }) => store.refitTiledCanvas(workspace.id),
  setPaneGeom: (store, { workspace, pane, number }) => store.setPaneGeom(workspace.id, pane.id, { x: number }),
  bringToFront: (store, { workspace, pane }) => store.bringToFront(workspace.id, pane.id),
  setSplitSizes(store, { workspace: { id, layout }, number, yes }) {
    if (layout?.type !== 'split') return
    const first = 0.2 + (number % 60) / 100 / layout.children.length
    const rest = (1 - first) / (layout.children.length - 1)
    store.setSplitSizes(id, layout.id, [first, ...layout.children.slice(1).map(() => rest)], { persist: yes })
  },

  addToMainCanvas: (store, { workspace, pane }) => store.addToMainCanvas(workspace.id, pane.id),
  addWorkspaceToMainCanvas: (store, { workspace }) => store.addWorkspaceToMainCanvas(workspace.id),
  removeFromMainCanvas: (store, { pane }) => store.removeFromMainCanvas(pane.id),
  bringMainItemToFront: (store, { pane }) => store.bringMainItemToFront(pane.id),
  setMainItemGeom: (store, { pane, number }) => store.setMainItemGeom(pane.id, { x: number }),
  applyMainGeoms: (store, { pane, number }) => store.applyMainGeoms(new Map([[pane.id, { y: number }]])),
  setMainCanvasLayoutMode: (store, { yes }) => store.setMainCanvasLayoutMode(yes ? 'split' : 'canvas'),
  setMainCanvasLayout: (store) => store.setMainCanvasLayout(null),
  setMainCanvasAuto: (store, { yes }) => store.setMainCanvasAuto(yes),
  setMainCanvasAutoCount: (store, { number }) => store.setMainCanvasAutoCount([4, 6, 9, 12][number % 4]!),
  hideFromMainCanvasAuto: (store, { pane }) => store.hideFromMainCanvasAuto(pane.id),
  syncMainCanvasAuto: (store, { yes }) => store.syncMainCanvasAuto({ rearrange: yes }),
  setMainCanvasAutoLayout: (store) => store.setMainCanvasAutoLayout(null),
}
