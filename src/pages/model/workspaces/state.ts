import { patchWorkspace } from '#pages/model/records'
import {
  AUTO_DEFAULT_COUNT,
  type LayoutMode,
  type LayoutNode,
  type MainCanvasAutoCount,
  type MainCanvasItem,
  type Workspace,
} from '#shared/window/state'
import type { ArrangeActions } from './arrange.ts'
import type { GotoActions } from './goto.ts'
import type { MainCanvasActions } from './main-canvas.ts'
import type { PaneOptionActions } from './pane-options.ts'
import type { PaneActions } from './panes.ts'
import type { SavingActions } from './saving.ts'
import type { ScreenActions } from './screens.ts'
import type { WorkspaceActions } from './workspaces.ts'

/** The main view of a window; "canvas" is the main canvas. */
export type Screen =
  'workspace' | 'dashboard' | 'canvas' | 'library' | 'hosting' | 'messenger' | 'games' | 'global-agent'

export interface StoreState {
  /** Nothing is saved before a state was loaded or received. */
  loaded: boolean
  workspaces: Workspace[]
  /** The main window's choice. What any window shows, `shownWorkspaceId` tells. */
  activeWorkspaceId: string | undefined
  /** Workspaces shown in windows of their own. */
  poppedOut: string[]
  mainCanvas: MainCanvasItem[]
  mainCanvasLayoutMode: LayoutMode
  mainCanvasLayout: LayoutNode | null
  mainCanvasAuto: boolean
  mainCanvasAutoCount: MainCanvasAutoCount
  paneUsedAt: Readonly<Record<string, number>>
  mainCanvasAutoHidden: Readonly<Record<string, number>>
  /** The panes of auto mode in slot order, and their tree: built anew after every load. */
  mainCanvasAutoSlots: string[]
  mainCanvasAutoLayout: LayoutNode | null
  screen: Screen
}

export const initialState: StoreState = {
  loaded: false,
  workspaces: [],
  activeWorkspaceId: undefined,
  poppedOut: [],
  mainCanvas: [],
  mainCanvasLayoutMode: 'canvas',
  mainCanvasLayout: null,
  mainCanvasAuto: false,
  mainCanvasAutoCount: AUTO_DEFAULT_COUNT,
  paneUsedAt: {},
  mainCanvasAutoHidden: {},
  mainCanvasAutoSlots: [],
  mainCanvasAutoLayout: null,
  screen: 'workspace',
}

export type WorkspaceStore = StoreState &
  SavingActions &
  ScreenActions &
  WorkspaceActions &
  PaneActions &
  PaneOptionActions &
  ArrangeActions &
  GotoActions &
  MainCanvasActions

export type GetStore = () => WorkspaceStore
export type SetStore = (change: Partial<StoreState> | ((state: StoreState) => Partial<StoreState>)) => void

export const changeWorkspace = (set: SetStore, id: string, change: (workspace: Workspace) => Workspace): void =>
  set(({ workspaces }) => ({ workspaces: patchWorkspace(workspaces, id, change) }))

export const workspaceById = (state: Pick<StoreState, 'workspaces'>, id: string): Workspace | undefined =>
  state.workspaces.find((workspace) => workspace.id === id)

export const firstLive = (workspaces: readonly Workspace[]): string | undefined =>
  workspaces.find((workspace) => !workspace.archived)?.id
