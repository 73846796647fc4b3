import type { ProgramFailure } from '#shared/programs/harness'
import type { ChatEngineId, EngineOptions } from './engines.ts'
import type { ChatEvent, ChatStatus } from './events.ts'
import type { ChatUsage } from './usage.ts'

/** A project thread, or a chat of a teammate agent. */
export type ChatKind = 'thread' | 'agent'

/** A chat as lists show it and `meta.json` keeps it. */
export interface ChatMeta extends EngineOptions {
  id: string
  kind: ChatKind
  agentId?: string
  workspaceId?: string
  cwd: string
  /** In a copy of a project: the folder for which the user has chosen what its agents use. */
  chosenFor?: string
  gitBranch?: string
  engine: ChatEngineId
  readOnly?: true
  /**
   * Who has named a model for it that is named no longer, or by the account not always. Claude Code goes on with that one
   * unless it is told, until its own has answered.
   */
  hadModel?: 'user' | 'account'
  /** The mode that the chat gets back once its teammate may do as much again. */
  fullMode?: string
  /** The mode to which the chat returns from planning. */
  modeBeforePlan?: string
  /** The program's own id of the session, by which it is resumed. */
  nativeSessionId?: string
  /** Known once the chat has gone from one program to another. */
  conversationId?: string
  title: string
  pinned?: true
  unread?: true
  /** When the user has seen what was new last. */
  readAt?: number
  status: ChatStatus
  /** What the user must answer before his message is sent. Not stored. */
  question?: string
  lastText?: string
  /** Summed over all turns. */
  lastUsage?: ChatUsage
  routineRunId?: string
  /** The user has gone on talking below what the run of a routine has brought, himself or through YeltoAgent. */
  takenOver?: true
  /** The chat in which another teammate has asked for what this one answers, until he has the answer. */
  answersTo?: string
  planRevisions?: number
  createdAt: number
  updatedAt: number
}

/** Without a folder the thread works in one of its own. */
export interface ThreadSpec extends EngineOptions {
  workspaceId?: string
  cwd?: string
  title?: string
  engine?: string
}

/** Another engine hands the conversation over; the other fields of such a patch are not applied. */
export interface ChatPatch extends EngineOptions {
  title?: string
  pinned?: boolean
  unread?: boolean
  engine?: ChatEngineId
}

export interface ChatSendInput extends EngineOptions {
  chatId: string
  text: string
  /** Paths of files. */
  attachments?: string[]
  /** The sender's own name for the message, which the start of its turn repeats. */
  messageId?: string
}

/** `note`: what the user should know of a message that was taken, and whose turn has not begun. */
export type ChatSendResult =
  { ok: true; turnId: string; note?: string } | { ok: false; error: string; failure?: ProgramFailure }

export interface LoadedChat {
  meta: ChatMeta
  /** The end of the journal, which holds streamed texts in a few pieces, and nothing else that was streamed. */
  events: ChatEvent[]
  /** There are older events. */
  truncated: boolean
  /** The chat's program runs. */
  live: boolean
}
