import type { ComponentType } from 'react'
import type { SwitchPatch } from '#pages/model/workspaces'
import type { AgentKind } from '#shared/state'

/** A conversation of an agent program, as the list of sessions holds it. */
export interface StoredSession {
  id: string
  /** The program that wrote it. */
  provider: string
  title: string
  conversationId?: string
  /** The same conversation in other programs. */
  links?: readonly { provider: string; sessionId: string }[]
  cwd?: string
  gitBranch?: string
  activity?: number
  mtime: number
  background?: boolean
  lastLaunch?: { provider: string }
}

export interface HandoffRequest {
  conversationId: string
  to: string
  paneId?: string
  cwd?: string
  accountId?: string
  native: { provider: string; sessionId: string }
}

export interface HandoffAnswer {
  ok: boolean
  error?: string
  conversationId?: string
  sessionId?: string
  warnings?: readonly string[]
  patch?: SwitchPatch & { agent?: AgentKind }
}

export interface Conversations {
  /** The conversations of one folder, without those of background runs; loads them when first used. */
  useFolderSessions(root: string): readonly StoredSession[]
  showPicker(): void
  /** Absent when the main process can't carry conversations over. */
  handoff?(request: HandoffRequest): Promise<HandoffAnswer>
}

/** What the views use of the subsystems around them; what is absent has no place on the screen. */
export interface HarnessNeighbours {
  /** What the page can show, by the names under which it is opened. */
  views: ReadonlySet<string>
  conversations?: Conversations
  /** The chat that may be pinned to the side of the window. */
  communityDock?: { isPinned(): boolean; expand(): void }
  LimitGauges?: ComponentType
}

export const neighbours: HarnessNeighbours = { views: new Set() }

/** Each subsystem connects its own part before the page is drawn for the first time. */
export function connectHarness(parts: Partial<HarnessNeighbours>): void {
  Object.assign(neighbours, parts)
}
