import type { ComponentType } from 'react'
import type { PagePart } from '#pages/app/root'
import type { AgentKind } from '#shared/state'

export interface PushToTalk {
  press(): void
  release(): void
  toggle(): void
  cancel(): void
  /** Starting, listening or finishing. */
  busy(): boolean
  dispose(): void
  /** Shows what is being dictated. */
  Overlay: ComponentType
}

export interface Handoff {
  workspaceId: string
  paneId: string
  conversationId: string
  provider: string
  agent: AgentKind
  customCommand?: string
}

export interface Conversations {
  providerForAgent(agent: AgentKind, customCommand?: string): string | undefined
  agentForProvider(provider: string): AgentKind
  openSessionPicker(): void
  sync(conversationId: string): void
  repair(conversationId: string): void
  requestHandoff(handoff: Handoff): void
}

/** What the actions and the palette use of the subsystems around them. */
export interface ActionNeighbours {
  /** What the page can show, by the names under which it is opened: an action that leads nowhere isn't offered. */
  views: ReadonlySet<string>
  pushToTalk?: PushToTalk
  /** The line in which the user tells the own agent what to do. */
  openCommand?(): void
  /** Without them, the palette has no section of sessions. */
  conversations?: Conversations
}

export const neighbours: ActionNeighbours = { views: new Set() }

/** Each subsystem connects its own part before the page is drawn for the first time. */
export function connectActions(parts: Partial<ActionNeighbours>): void {
  Object.assign(neighbours, parts)
}

/** The names of everything that the parts of the page can show. */
export function viewsOf(parts: readonly PagePart[]): ReadonlySet<string> {
  return new Set(
    parts.flatMap(({ screens = {}, serves = [], views = {}, SettingsScreen }) => [
      ...Object.keys(screens),
      ...serves,
      ...(SettingsScreen ? ['settings'] : []),
      ...(views.PromptLibrary ? ['prompts'] : []),
      ...(views.WorktreeModal ? ['worktree'] : []),
      ...(views.SoundPicker ? ['sound'] : []),
    ]),
  )
}
