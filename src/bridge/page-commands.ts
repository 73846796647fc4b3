import type { NoticeTarget } from '#shared/programs/notices'
import type { ProviderId, SwitchPatch } from '#shared/programs/sessions'
import type { AddMode, AgentOpts, LayoutMode, Pane, PaneBrowser, PaneKind, Workspace } from '#shared/window/state'

/** A pane as the page describes it. */
export type ListedPane = Pick<
  Pane,
  | 'id'
  | 'title'
  | 'agent'
  | 'model'
  | 'effort'
  | 'agentSessionId'
  | 'conversationId'
  | 'accountId'
  | 'cwd'
  | 'customCommand'
  | 'engineId'
  | 'browser'
>

/** A workspace as the page describes it, with its defaults filled in. */
export type ListedWorkspace = Pick<Workspace, 'id' | 'name' | 'root' | 'browserProfileId'> &
  Required<Pick<Workspace, 'archived' | 'layoutMode'>> & { panes: ListedPane[] }

interface PaneId {
  paneId: string
}

interface WorkspaceId {
  workspaceId: string
}

interface Done {
  ok: true
}

interface NewWorkspace {
  name?: string
  root?: string
}

/** Without an agent it is a custom pane when there is a command, and a shell otherwise. */
interface NewPane extends WorkspaceId, Partial<Pick<Pane, 'agent' | 'title' | 'model' | 'effort' | 'engineId'>> {
  command?: string
  mode?: AddMode
  browser?: Partial<PaneBrowser>
}

/** False while the user types: his view stays as it is. */
interface Shown {
  shown: boolean
}

/** What went with the closed panes, and what of their work is only in their copies, in words for the user. */
interface Left {
  left?: string
}

interface Command<Payload, Answer> {
  payload: Payload
  answer: Answer
}

/** What the main process can ask of the main window's page, which owns the workspaces. */
interface Commands {
  list: Command<object, { activeWorkspaceId?: string; workspaces: ListedWorkspace[] }>
  /** Without panes it gets its first one, which the answer leaves out. */
  createWorkspace: Command<
    NewWorkspace & { panes?: Partial<Pick<Pane, 'agent' | 'model' | 'effort' | 'title'>>[] },
    WorkspaceId & { paneIds: string[] }
  >
  createWorkspaceBackground: Command<NewWorkspace, WorkspaceId>
  setActiveWorkspace: Command<WorkspaceId, Done & Shown>
  /** The user brings it back from its own window, which closes next. What he types on is for no other pane. */
  awaitWorkspace: Command<WorkspaceId, Done>
  renameWorkspace: Command<WorkspaceId & { name: string }, Done & WorkspaceId & { name: string }>
  /** Answers how many panes it had. */
  closeWorkspace: Command<WorkspaceId, Done & WorkspaceId & Left & { panes: number }>
  archiveWorkspace: Command<WorkspaceId & { archived?: boolean }, Done & WorkspaceId & { archived: boolean }>
  setWorkspaceLayout: Command<WorkspaceId & { mode: LayoutMode }, Done & WorkspaceId & { mode: LayoutMode }>

  openScreen: Command<Partial<WorkspaceId> & { screen: string }, Done & Shown & { screen: string }>
  /** Of a thread or an agent. */
  openChat: Command<NoticeTarget, Done & Shown>
  setCanvasAuto: Command<{ on?: boolean; count?: number }, Done & { on: boolean; count: number; panes: unknown[] }>
  /** Adds a pane, or all panes of a workspace; answers how many these were. */
  addToCanvas: Command<
    Partial<PaneId & WorkspaceId>,
    Done & ((PaneId & { panes?: undefined }) | (WorkspaceId & { panes: number }))
  >

  /** The pane's id is empty where the workspace has no folder. It leaves the keyboard to a user who types. */
  createPane: Command<NewPane & { activate?: boolean }, PaneId>
  /** The user stays where they are, and the pane's program starts although no window shows it. */
  createPaneBackground: Command<NewPane, PaneId & { background?: true }>
  resumeTaskSession: Command<
    WorkspaceId & {
      session: {
        provider: ProviderId
        id: string
        title?: string
        conversationId?: string
        cwd?: string
        accountId?: string
      }
      model?: string
      effort?: string
    },
    PaneId
  >
  /** Starts the pane's program when it has none, or wakes it. `draft`: what the user had typed into the one before. */
  ensurePane: Command<
    PaneId & { draft?: string },
    Done & ({ alive: true; spawned?: undefined } | { spawned: true; alive?: undefined })
  >
  closePane: Command<PaneId, Done & Left>
  switchPaneAgent: Command<
    PaneId & { agent?: PaneKind; patch?: SwitchPatch & { agent?: PaneKind }; bindOnly?: boolean },
    Done & PaneId & { respawned: boolean } & Partial<Pick<Pane, 'agent' | 'agentSessionId' | 'conversationId'>>
  >
  /** `copyOf`: the session goes on with a copy of that one. `goesOn`: it has what the pane's session before it had. */
  bindCodexSession: Command<PaneId & { sessionId: string; copyOf?: string; goesOn?: boolean }, Done>
  bindConversation: Command<PaneId & { conversationId: string }, Done>
  /** A title that the user gave is locked, and stays. */
  /** `byUser`: he wants this name, so it stays like one given by hand. */
  renamePane: Command<
    PaneId & { title: string; byUser?: boolean },
    Done & PaneId & { title: string; applied: boolean; locked: boolean }
  >
  /** An empty option is cleared, a missing one stays. `inUse`: the running program has them already. */
  setPaneOpts: Command<
    PaneId & AgentOpts & { restart?: boolean; inUse?: boolean },
    Done & PaneId & { restarted: boolean }
  >
  respawnPane: Command<PaneId, Done & PaneId & { restarted: boolean }>
  focusPane: Command<PaneId, Done & Shown & PaneId & WorkspaceId>
  maximizePane: Command<PaneId, Done & Shown & PaneId & { maximized: boolean }>
  addWorktreePanes: Command<
    WorkspaceId & { agent?: PaneKind; items?: { cwd?: string; title?: string }[] },
    Done & WorkspaceId & { paneIds: string[] }
  >
}

export type PageCommand = keyof Commands
export type CommandPayload<Name extends PageCommand> = Commands[Name]['payload']
export type CommandAnswer<Name extends PageCommand> = Commands[Name]['answer']

/** Runs a command in the main window's page; rejects with the page's own words, or when it doesn't answer. */
export type InPage = <Name extends PageCommand>(
  command: Name,
  payload: CommandPayload<Name>,
) => Promise<CommandAnswer<Name>>

/** The page's side. */
export type CommandHandlers = {
  [Name in PageCommand]: (payload: CommandPayload<Name>) => CommandAnswer<Name> | Promise<CommandAnswer<Name>>
}
