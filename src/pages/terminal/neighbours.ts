import type { ComponentType } from 'react'
import type { SwitchPatch } from '#pages/model/workspaces'
import type { AgentKind } from '#shared/state'

export interface BrowserPaneTabs {
  tabs: readonly { id: string; url: string }[]
  activeTabId?: string
}

/** One entry of a picker; the empty value leaves the choice to the program. */
export interface Option {
  value: string
  label: string
  title: string
  danger?: boolean
}

export interface Sounds {
  builtin: readonly { id: string; name: string }[]
  playSound(choice: string | undefined, volume: number): void
  /** After the file is gone from the library. */
  forgetCustomSound(id: string): void
  soundName(choice: string | undefined, custom: readonly { id: string; name: string }[]): string
}

/** What the agent programs can be set to. */
export interface AgentOptions {
  /** The models of each kind of pane; a selected one is always among them. */
  useModelCatalogs(): (kind: string, selected?: string) => readonly Option[]
  modelLabel(kind: string, value: string | undefined): string
  effortsFor(kind: string): readonly Option[]
  EffortPicker: ComponentType<{ value: string; steps: readonly Option[]; onChange(value: string): void }>
  permissionModes: readonly Option[]
  permissionModeLabel(value: string | undefined): string
}

/** A conversation as one program keeps it. */
export interface NativeLink {
  provider: string
  state?: string
  lastSeenMtime?: number
}

export interface HandoffTarget {
  /** Absent for a plain terminal. */
  provider?: string
  agent: AgentKind
  customCommand?: string
}

export type LaunchPatch = SwitchPatch & { agent?: AgentKind }

export interface HandoffOutcome {
  withoutHistory: boolean
  result?: { ok: boolean; sessionId?: string; patch?: LaunchPatch }
}

export interface HandoffDialogProps {
  conversationId: string | undefined
  target: HandoffTarget
  paneId: string
  accountId?: string
  inline?: boolean
  warning?: string
  onCancel(): void
  onDone(outcome: HandoffOutcome): void
}

export interface Conversations {
  linksOf(conversationId: string | undefined): readonly NativeLink[]
  useLinks(conversationId: string | undefined): readonly NativeLink[]
  HandoffDialog: ComponentType<HandoffDialogProps>
}

/** How the work of a pane with its own copy of the project stands. */
export interface PaneCopy {
  phase?: string
  inCopy?: boolean
  /** In the queue for a release. */
  position?: number
  note?: string
  at?: number
}

/** What the controls of a terminal pane use of other subsystems; a control whose part is absent isn't shown. */
export interface TerminalNeighbours {
  /** Whether the page can show browser panes. */
  hasBrowser(): boolean
  /** What a browser pane shows now; nothing while no window has it open. */
  browserStateOf(paneId: string): BrowserPaneTabs | undefined
  usePaneStatus(paneId: string): 'working' | 'waiting' | 'idle' | undefined
  usePaneCopy(paneId: string): PaneCopy | undefined
  sounds?: Sounds
  agentOptions?: AgentOptions
  conversations?: Conversations
}

export const neighbours: TerminalNeighbours = {
  hasBrowser: () => false,
  browserStateOf: () => undefined,
  usePaneStatus: () => undefined,
  usePaneCopy: () => undefined,
}

/** Each subsystem connects its own part before the page is drawn for the first time. */
export function connectTerminalNeighbours(parts: Partial<TerminalNeighbours>): void {
  Object.assign(neighbours, parts)
}
