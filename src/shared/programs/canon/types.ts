import type { ProviderId } from '#shared/programs/sessions'

export const YELTO_SESSION_SCHEMA = 'yelto-session/1'

/** A conversation in the form that all agent programs share. */
export interface CanonSession {
  schema: typeof YELTO_SESSION_SCHEMA
  conversationId: string
  meta: CanonMeta
  messages: CanonMessage[]
  pending: CanonPending
  report: CanonReport
}

/** Facts about the session that was read; what it does not record is absent. */
export interface CanonMeta {
  sourceProvider: ProviderId
  sourceSessionId: string
  cwd: string
  title: string
  updatedAt: number
  createdAt?: number
  model?: string
  modelProvider?: string
  effort?: string
  permissionMode?: string
  cliVersion?: string
  gitBranch?: string
  /** the program's own facts, carried as they are */
  extra?: Record<string, unknown>
}

/** "system" is what the program added on its own, "tool" holds the results of tools. */
export type CanonRole = 'user' | 'assistant' | 'system' | 'tool'

export interface CanonMessage {
  /** an id that doesn't change from one read of the record to the next */
  id: string
  role: CanonRole
  /** the position in its list */
  seq: number
  ts?: number
  /** at least one */
  blocks: CanonBlock[]
  origin: MessageOrigin
  /** a hand-off text of ours; never carried on */
  handoff?: true
  /** made by us, so no program has a record of it */
  synthetic?: true
}

export interface MessageOrigin {
  provider: ProviderId
  sessionId: string
  /** the program's id of the message's first record */
  nativeId?: string
  /** that of its last record, when it has several */
  lastNativeId?: string
  nativeParentId?: string | null
  /** the program's own records, which a writer of the same program replays */
  raw?: unknown[]
}

export interface TextBlock {
  type: 'text'
  text: string
}

export interface ReasoningBlock {
  type: 'reasoning'
  text?: string
  /** means something only to the program that made it */
  opaque?: { provider: ProviderId; kind: 'signature' | 'encrypted_content'; value: string }
}

export interface ToolCallBlock {
  type: 'tool_call'
  /** pairs the call with its results */
  callId: string
  nativeCallId?: string
  name: string
  input?: unknown
  /** shown in place of `input` */
  inputText?: string
}

export interface ToolResultBlock {
  type: 'tool_result'
  callId: string
  nativeCallId?: string
  name?: string
  text: string
  isError?: true
  truncated?: true
  /** before the first cut */
  originalLength?: number
}

export interface AttachmentBlock {
  type: 'attachment'
  kind: 'image' | 'audio' | 'file' | 'other'
  url?: string
  path?: string
  name?: string
  mime?: string
  /** stands for it where it cannot be carried */
  placeholder: string
}

/** What the program put into the conversation on its own. */
export interface SystemNoteBlock {
  type: 'system_note'
  channel: 'compaction' | 'skills' | 'permissions' | 'env' | 'agents_md' | 'other'
  text: string
}

/** An item of an unknown kind, kept for a write back into the same program. */
export interface RawBlock {
  type: 'raw'
  providerType: string
  payload: unknown
}

export type CanonBlock =
  TextBlock | ReasoningBlock | ToolCallBlock | ToolResultBlock | AttachmentBlock | SystemNoteBlock | RawBlock

export interface OpenToolCall {
  callId: string
  name: string
  inputPreview: string
}

/** What was still open when the session was read. */
export interface CanonPending {
  openToolCalls: OpenToolCall[]
  queuedUserMessages: string[]
}

export interface TruncationRecord {
  kind: 'tool_result' | 'tool_call'
  count: number
  savedChars: number
}

/** What was lost on the way. */
export interface CanonReport {
  /** for the user */
  warnings: string[]
  /** "kind:count" */
  dropped: string[]
  truncated: TruncationRecord[]
}

export const emptyReport = (): CanonReport => ({ warnings: [], dropped: [], truncated: [] })

export const emptyPending = (): CanonPending => ({ openToolCalls: [], queuedUserMessages: [] })
