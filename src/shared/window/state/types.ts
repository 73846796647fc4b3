// The records of a user's work as every page, the state file and the services of the main process see them.
// Plain data: a changed record is a new object, an unchanged one stays the same object.

export type TerminalKind = 'shell' | 'claude' | 'codex' | 'custom'
/** Kinds without a process of their own; such a pane never changes kind. */
export type FixedKind = 'community' | 'browser' | 'files' | 'phone' | 'media'
export type PaneKind = TerminalKind | FixedKind

/** A window on a canvas: pixels from the canvas's top left corner; `z` is a whole number from 1, larger in front. */
export interface PaneGeom {
  x: number
  y: number
  w: number
  h: number
  z: number
}

export interface LayoutLeaf {
  type: 'pane'
  paneId: string
}

export interface LayoutSplit {
  type: 'split'
  id: string
  /** "row": children side by side; "column": children stacked. */
  direction: 'row' | 'column'
  /** One fraction per child; they add up to 1. */
  sizes: number[]
  children: LayoutNode[]
}

export type LayoutNode = LayoutLeaf | LayoutSplit

export type LayoutMode = 'split' | 'canvas'

export interface BrowserTab {
  url: string
  title?: string
  /** Present on a tab that an agent works in. */
  agent?: { paneId: string; isolated?: boolean }
  /** The human has opened the page: agents leave it to him. */
  own?: boolean
}

export interface PaneBrowser {
  scope: 'workspace' | 'pane'
  /** With scope "pane": the terminal pane that the browser belongs to. */
  boundPaneId?: string
  /** Absent: the default browser profile. */
  profileId?: string
  /** Absent until the browser reported its tabs for the first time. */
  tabs?: BrowserTab[]
  activeIndex?: number
}

export interface MediaItem {
  path: string
  mtimeMs?: number
  /** The agent pane whose answer named the file. */
  fromPaneId?: string
}

export interface PaneMedia {
  items: MediaItem[]
  index: number
}

export interface Pane {
  /** Also the id of the pane's process, scrollback file and browser view. */
  id: string
  title: string
  /** Set by a manual rename: automatic titles leave the pane alone. */
  titleLocked?: true
  agent: PaneKind
  /** The command line of a "custom" pane. */
  customCommand?: string
  /** Agent program family of a "custom" pane whose command does not tell it. */
  engineId?: string
  model?: string
  effort?: string
  permissionMode?: string
  accountId?: string
  /** What a usage limit has changed, so that the conversation could go on: nobody chose that for other panes. */
  changedAtLimit?: 'model' | 'accountId'
  /** Present on every pane that a page has loaded. */
  geom?: PaneGeom
  /** The agent program's own session, resumed at the next launch. */
  agentSessionId?: string
  /** The session of a chat, where the pane's own one has begun as its copy. */
  copyOf?: string
  /** The canonical conversation, which survives a change of agent program. */
  conversationId?: string
  browser?: PaneBrowser
  media?: PaneMedia
  /** Own working folder; absent: the workspace's root. */
  cwd?: string
  sound?: string
}

export interface Workspace {
  id: string
  name: string
  /** Absolute folder path; empty only while the folder is still to be chosen. */
  root: string
  folderSetupPending?: boolean
  panes: Pane[]
  /** Absent reads as "split". */
  layoutMode?: LayoutMode
  /** Null exactly when there are no panes. */
  layout: LayoutNode | null
  /** False: the user made a tree that is no even grid, so closing a pane edits it in place. */
  layoutAuto?: false
  /** False: canvas windows follow the tiles of the tree; true: the user placed a window by hand. */
  canvasArranged?: boolean
  activePaneId?: string
  maximizedPaneId?: string
  archived?: boolean
  emoji?: string
  nameColor?: string
  selColor?: string
  /** Dot colour of older states; nothing sets it any more. */
  color?: string
  browserProfileId?: string
  /** "off", a built-in sound's id, or "custom:" and an imported sound's id; absent inherits. */
  sound?: string
  /** False: panes get no working copies of their own. */
  parallel?: false
  background?: string
  createdAt: number
  updatedAt: number
}

/** Options of a pane's agent program; they take effect at its next launch. */
export type AgentOpts = Pick<Pane, 'model' | 'effort' | 'permissionMode' | 'accountId' | 'changedAtLimit'>

/** Where the user asked for a pane; every mode lays out the same even grid. */
export type AddMode = 'grid' | 'row' | 'column'

/** A pane shown on the main canvas in its free form; at most one item per pane. */
export interface MainCanvasItem {
  workspaceId: string
  paneId: string
  geom: PaneGeom
}

export type MainCanvasAutoCount = 4 | 6 | 9 | 12

/** What belongs to the application: every window shows it and may change it. */
export interface SharedState {
  version: number
  workspaces: Workspace[]
  mainCanvas: MainCanvasItem[]
  mainCanvasLayoutMode: LayoutMode
  mainCanvasLayout: LayoutNode | null
  mainCanvasAuto: boolean
  mainCanvasAutoCount: MainCanvasAutoCount
  /** Last use of each pane, by pane id. */
  paneUsedAt: Record<string, number>
  /** When each pane was hidden from the main canvas's auto mode, by pane id. */
  mainCanvasAutoHidden: Record<string, number>
}

/** What belongs to the main window: no other one saves it. */
export interface MainWindowState {
  /** The workspace on its screen. */
  activeWorkspaceId?: string
}

/** What the main window saves. The main process stamps its own version into the file. */
export type SavedState = SharedState & MainWindowState

/** What a page takes back, from the file or from another window: older states lack the later fields. */
export type StoredState = Partial<SavedState>
