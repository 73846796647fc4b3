import type { ComponentType, ReactNode } from 'react'
import type { MenuEntry } from '#pages/kit/ui'
import type { AgentKind, Pane, Workspace } from '#shared/state'
import type { PaneTransfer } from './drag/payload.ts'

export type AgentStatus = 'working' | 'waiting' | 'idle'

/** A pane with an agent status. */
export interface Activity {
  workspace: Workspace
  pane: Pane
  status: AgentStatus
  /** When the status began; 0 when that isn't known. */
  since: number
}

interface SoundPickerProps {
  target: string
  value: string | undefined
  inheritHint: string
  onChange(sound: string | undefined): void
  onClose(): void
}

interface WorktreeModalProps {
  root: string
  onCreate(agent: AgentKind, copies: { cwd: string; title?: string }[]): void
  /** Answers how many panes it closed. */
  onClosePanes(folder: string): number
  onClose(): void
}

interface PromptLibraryProps {
  hasTarget: boolean
  onInsert(text: string): void
  onClose(): void
}

/** What the views use of the subsystems around them. Components that are absent have no place on the screen. */
export interface Around {
  /** Keeps a failure while drawing inside the region. */
  ErrorBoundary: ComponentType<{ compact?: boolean; children: ReactNode }>

  usePaneStatus(paneId: string): AgentStatus | undefined
  useAgentActivity(): readonly Activity[]
  /** The last answers of panes, by pane id. */
  useActivityTexts(items: readonly Activity[]): Readonly<Record<string, string>>
  fmtSince(since: number): string
  gotoPane(workspaceId: string, paneId: string): void
  openAgentChat(agentId: string, chatId: string): void
  openThread(chatId: string): void

  /** Whether the own agent has just handed work to the pane. */
  usePaneTouched(paneId: string): boolean
  /** Whether the workspace shows the task box of its own agent. */
  useTaskBox(workspaceId: string): boolean
  /** Asks to carry a conversation into another pane. */
  requestTransfer(transfer: PaneTransfer): void
  /** Native views follow their panes on every picture while these are dragged or resized. */
  setPanesInteracting(paneIds: readonly string[], on: boolean): void
  /** Entries at the top of a pane's menu: its agent, its browser, its sound. */
  paneActions(workspaceId: string, pane: Pane): readonly MenuEntry[]
  soundName(choice: string): string

  PaneCopyBadge?: ComponentType<{ pane: Pane }>
  /** Adds panes from the bar of another one. */
  PaneAddButton?: ComponentType<{ workspace: Workspace; className?: string }>
  /** The first screen of a workspace without panes. */
  LaunchGrid?: ComponentType<{ workspace: Workspace }>
  AgentPullPins?: ComponentType<{ workspaceId: string }>
  WorkspaceTask?: ComponentType<{ workspace: Workspace; docked: boolean }>
  LimitGauges?: ComponentType
  PromptLibrary?: ComponentType<PromptLibraryProps>
  WorktreeModal?: ComponentType<WorktreeModalProps>
  SoundPicker?: ComponentType<SoundPickerProps>
}

export const around: Around = {
  ErrorBoundary: ({ children }) => children,
  usePaneStatus: () => undefined,
  useAgentActivity: () => [],
  useActivityTexts: () => ({}),
  fmtSince: () => '',
  gotoPane: () => {},
  openAgentChat: () => {},
  openThread: () => {},
  usePaneTouched: () => false,
  useTaskBox: () => false,
  requestTransfer: () => {},
  setPanesInteracting: () => {},
  paneActions: () => [],
  soundName: (choice) => choice,
}

/** Each subsystem connects its own part before the page is drawn for the first time. */
export function connectViews(parts: Partial<Around>): void {
  Object.assign(around, parts)
}
