import type { ComponentType } from 'react'
import type { IconName } from '#pages/kit/icons'
import type { Screen } from '#pages/model/workspaces'
import type { AppSettings } from '#shared/settings'
import type { Workspace } from '#shared/state'
import type { AgentStatus } from '../views/around.ts'

/** Everything that an entry of the title bar or the sidebar can lead to. */
export type Destination = Screen | 'agent' | 'chat' | 'settings' | 'palette' | 'sessions' | 'memory' | 'usage'

export interface StatusCounts {
  working: number
  waiting: number
  idle: number
  total: number
}

export interface WorkspaceStatus {
  counts: StatusCounts
  /** When an agent of the workspace last finished. */
  finishedAt?: number
}

interface StatusIconProps {
  status: AgentStatus
  scope: 'pane' | 'workspace'
  finishedAt?: number
  counts?: StatusCounts
  size?: number
}

/** A button that the user chose for the title bar. */
export interface QuickItem {
  id: string
  icon: IconName | (string & {})
  short: string
  hint: string
}

interface AgentPullProps {
  agent: 'claude' | 'codex'
  workspaceId: string
  title: string
  disabled: boolean
  /** 0 when the pull was given up. */
  onLaunch(count: number): void
  children: React.ReactNode
}

/** What the title bar and the sidebar show of the subsystems around them. Components that are absent have no place. */
export interface Frame {
  /** Whether the page has the view: what would lead to a missing one isn't shown. */
  has(destination: Destination): boolean
  /** A section of the settings without a page isn't listed. */
  hasSettingsPage(section: string): boolean

  useWorkspaceStatus(workspace: Workspace): WorkspaceStatus
  usePaneFinishedAt(paneId: string): number | undefined
  StatusIcon?: ComponentType<StatusIconProps>
  /** Asks while agents of the workspace work or wait. */
  confirmArchive(workspace: Workspace): boolean | Promise<boolean>

  quickBar(settings: AppSettings, popout: boolean, offered: (id: string) => boolean): readonly QuickItem[]
  quickActionOffered(id: string): boolean
  /** Runs it on the window's workspace. */
  quickAction(id: string): void
  countQuickAction(id: string): void
  AgentPullButton?: ComponentType<AgentPullProps>
  launchAgents(workspaceId: string, agent: 'claude' | 'codex', count: number): void
  AddAgentButton?: ComponentType<{ workspace: Workspace }>
  /** The user's second subscription, on a laptop: absent while its launcher wasn't found. */
  useLaptopEngine(): { launch(workspaceId: string): void } | undefined
  /** Looks for installed agent programs, at most once a minute. */
  detectEngines(): void
  VoiceControl?: ComponentType<{ paneId?: string }>
  /** Loads the sessions of these folders, so that their drawer opens filled. */
  prefetchSessions(root: string, folders: readonly string[]): void

  useOwnAgentBusy(): boolean
  toggleTaskBox?(workspaceId: string): void
  SidebarGlobalAgent?: ComponentType
  SidebarAgents?: ComponentType
  SidebarThreads?: ComponentType
  /** Unread messages of the chats that the user follows. */
  useUnreadChats(): number
}

const quiet: WorkspaceStatus = { counts: { working: 0, waiting: 0, idle: 0, total: 0 } }

export const frame: Frame = {
  has: () => false,
  hasSettingsPage: () => true,
  useWorkspaceStatus: () => quiet,
  usePaneFinishedAt: () => undefined,
  confirmArchive: () => true,
  quickBar: () => [],
  quickActionOffered: () => false,
  quickAction: () => {},
  countQuickAction: () => {},
  launchAgents: () => {},
  useLaptopEngine: () => undefined,
  detectEngines: () => {},
  prefetchSessions: () => {},
  useOwnAgentBusy: () => false,
  useUnreadChats: () => 0,
}

/** The page's root calls this before it draws anything. */
export function connectFrame(parts: Partial<Frame>): void {
  Object.assign(frame, parts)
}
