import { create } from 'zustand'
import { useChromeStore } from '#pages/model/modes'
import type { BridgeProgress, ConversationLink, SessionListRow } from '#shared/programs/conversations'
import type { ProviderId, ProviderProbe } from '#shared/programs/sessions'

export const BRIDGE_UNAVAILABLE = 'Перенос сессий доступен после обновления приложения'

export interface SessionListEntry {
  sessions: SessionListRow[]
  exists: boolean
  degraded: boolean
  /** The programs whose listing failed. */
  failed: ProviderId[]
  hiddenBackground: number
  unreadable: number
  /** Of a project with many copies, not all folders were looked into. */
  partial?: boolean
  /** When the list arrived; 0 once it is stale. */
  at: number
}

export interface PaneHandoffRequest {
  workspaceId: string
  paneId: string
  conversationId: string
  provider: ProviderId
}

/** A conversation that is to be copied from one pane into another. */
export interface PaneTransferRequest {
  from: { paneId: string }
  to: { paneId: string }
}

interface SessionState {
  providers: ProviderProbe[]
  /** Lists, and whether they load or why they failed, by the key of the list. */
  lists: Record<string, SessionListEntry>
  listLoading: Record<string, boolean>
  listError: Record<string, string>
  /** Raised when the views have to ask for their lists again. */
  listsEpoch: number
  /** How many operations run, by conversation. */
  busyIds: Record<string, number>
  links: Record<string, ConversationLink>
  progress?: BridgeProgress
  /** The panel asks the user to choose a conversation for a new pane. */
  picker: boolean
  requested?: PaneHandoffRequest
  transfer?: PaneTransferRequest
}

export const useSessionStore = create<SessionState>()(() => ({
  providers: [],
  lists: {},
  listLoading: {},
  listError: {},
  listsEpoch: 0,
  busyIds: {},
  links: {},
  picker: false,
}))

export function noteLink(link: ConversationLink | null | undefined): void {
  if (link) useSessionStore.setState(({ links }) => ({ links: { ...links, [link.conversationId]: link } }))
}

export function openSessionPicker(): void {
  useSessionStore.setState({ picker: true })
  useChromeStore.getState().setDrawer('sessions')
}
