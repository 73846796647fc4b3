import type { ProviderId, ReadCursor } from '#shared/programs/sessions'

/** One session of one agent program. */
export interface NativeSession {
  provider: ProviderId
  sessionId: string
}

/** One of the sessions that hold a conversation. */
export interface LinkEntry extends NativeSession {
  cwd: string
  /** at the last check; "stale": the file shrank or its time went back, so what we knew of it is void */
  state: 'ok' | 'missing' | 'stale'
  /** when the daily look at all files first did not find it */
  missingSince?: number
  path?: string
  /** the program's store that holds the session */
  home?: string
  accountId?: string
  readCursor?: ReadCursor
  lastSeenSize?: number
  lastSeenMtime?: number
  /**
   * The last message of the conversation that the session is known to hold, and how many there are up to it. `sealed`:
   * the answers are written too that we gave to its open calls.
   */
  writtenThrough?: { msgId: string; count: number; at: number; sealed?: true }
  nativeProjection?: NativeProjection
}

/** What a session held when it was last read whole. */
export interface NativeProjection {
  count: number
  hash: string
  /** the place of its last answer, and how many parts that had: its program may still have been writing it */
  answer?: { at: number; blocks: number }
  /** by which rules it was read; other ones make other messages of the same records */
  rules?: number
}

export interface HandoffRecord {
  at: number
  from: NativeSession
  to: NativeSession
  messages: number
  mode: 'native' | 'digest'
  warnings: string[]
}

/** One conversation, and the sessions of the agent programs that hold it. */
export interface ConversationLink {
  conversationId: string
  title: string
  cwd: string
  createdAt: number
  updatedAt: number
  /** where the conversation goes on */
  head: NativeSession
  links: LinkEntry[]
  /** the latest, oldest first */
  handoffs: HandoffRecord[]
  /** the pane that holds it */
  paneId?: string
  /** A chat goes on with it. In a pane another program would write into the same session. */
  inChat?: true
  lastLaunch?: NativeSession & { at: number }
  /** the conversation that it was split from, and the last message that they share */
  forkedFrom?: { conversationId: string; atMsgId: string }
}

/** Empty, which names no conversation, for anything that is not a conversation's id. */
export function safeConversationId(value: unknown): string {
  const id = typeof value === 'string' ? value.trim() : ''
  return /^c_[a-z0-9]{8,64}$/i.test(id) ? id : ''
}
