import type { ProgramFailure } from '#shared/programs/harness'
import type {
  AttachmentRef,
  ChatEvent,
  ChatStatus,
  DiffStat,
  PermissionDecision,
  PermissionKind,
  PermissionSubject,
  ResolvedBy,
  TurnEndStatus,
} from './events.ts'
import { type ChatUsage, EMPTY_USAGE } from './usage.ts'

interface ItemFields {
  text: { text: string; final: boolean }
  thinking: { text: string; done: boolean; durationMs: number; startedAt: number }
  tool: {
    name: string
    verb: string
    arg: string
    input?: Record<string, unknown>
    output: string
    done: boolean
    ok?: boolean
    diffStat?: DiffStat
    startedAt: number
    endedAt?: number
  }
  permission: {
    permKind: PermissionKind
    resolved?: PermissionDecision
    resolvedBy?: ResolvedBy
    /** Its turn has ended without an answer. A later request may have the same id. */
    expired?: true
  } & PermissionSubject
  plan: { revision: number; text: string; planFilePath?: string }
  error: { message: string }
}

export type ChatItemKind = keyof ItemFields

/** `ChatItem` is any item, `ChatItem<'tool'>` one of that kind. Plans and errors of one turn may share an id. */
export type ChatItem<Kind extends ChatItemKind = ChatItemKind> = {
  [K in Kind]: { kind: K; id: string } & ItemFields[K]
}[Kind]

export interface ChatTurn {
  id: string
  /** The text is empty when the turn began before the events that the view was made of. */
  user: { text: string; attachments?: AttachmentRef[]; source?: ChatEvent<'turn.start'>['source']; ts: number }
  items: ChatItem[]
  /** What the user must answer before it begins. */
  question?: string
  status: 'working' | TurnEndStatus
  startedAt: number
  endedAt?: number
  usage?: Partial<ChatUsage>
  /** The program's last word, when it is not the last text item already. */
  finalText?: string
  error?: string
  failure?: ProgramFailure
}

/** A chat as its events leave it. Never stored, and never changed in place. */
export interface ChatViewRecord {
  chatId: string
  status: ChatStatus
  statusDetail?: string
  turns: ChatTurn[]
  /** Ids of the requests that wait for an answer. */
  pending: string[]
  usage: ChatUsage
  planRevisions: number
  sessionId?: string
  model?: string
  permissionMode?: string
  tools?: string[]
  lastError?: string
  updatedAt: number
}

export const emptyChatView = (chatId: string): ChatViewRecord => ({
  chatId,
  status: 'idle',
  turns: [],
  pending: [],
  usage: { ...EMPTY_USAGE },
  planRevisions: 0,
  updatedAt: 0,
})
