import type { ProgramFailure } from '#shared/programs/harness'
import type { ChatEngineId } from './engines.ts'
import type { ChatUsage } from './usage.ts'

export const CHAT_STATUSES = ['idle', 'working', 'needs_you', 'error', 'stopped'] as const
export type ChatStatus = (typeof CHAT_STATUSES)[number]

/** Why a turn was stopped that the application, and not the user, has cut off. Stored. */
export const INTERRUPTED = 'Прервано перезапуском'

export type TurnEndStatus = 'ok' | 'error' | 'max_turns' | 'stopped'

/**
 * Who sent a turn. `agent` is also the continuation after a restart, `yelt` the application's own agent. `self`: nobody
 * did, the program has begun it, as when its timer runs out.
 */
export type TurnSource = 'human' | 'routine' | 'agent' | 'yelt' | 'self'

export interface AttachmentRef {
  name: string
  /** The staged copy, or the file itself when it was too large to copy. */
  path: string
  /**
   * The user's own file, where a turn that is sent again takes it from. The copy of a text may be cut, and that of a picture is
   * smaller.
   */
  source?: string
  mime: string
  size: number
}

export interface DiffStat {
  add: number
  del: number
  file?: string
}

export interface ChatQuestion {
  /** The key of its answer. */
  id: string
  question: string
  header?: string
  options: { label: string; description?: string }[]
  multiSelect?: boolean
  /** The answer is typed hidden, and only the program gets it. */
  secret?: boolean
}

export type PermissionKind = 'tool' | 'command' | 'fileChange' | 'question' | 'plan'

export interface PermissionDecision {
  behavior: 'allow' | 'deny'
  /** The reason of a denial, for the agent to read. */
  message?: string
  forSession?: boolean
  answers?: Record<string, string | string[]>
  /** Replaces these fields of the tool's input. */
  updatedInput?: Record<string, unknown>
}

/** The message of a denial for which the user has given no reason. */
export const REFUSED = 'Человек отказал'

export const UNATTENDED_MINUTES = 30
/** The message of a denial that nobody has given: the time for an answer was up. */
export const NOBODY_ANSWERED = `Человек не ответил на запрос за ${UNATTENDED_MINUTES} мин — действие отклонено. Заверши ход без него или опиши, что нужно разрешить.`

/** The message of a decision that the program has come to without the human, while he was asked. Nobody knows which. */
export const NOT_NEEDED = 'Ответ не понадобился'

/** `auto`: the turn ended by itself over the open request. `stop`: any other decline by an engine. */
export type ResolvedBy = 'human' | 'auto' | 'stop'

/** What a permission request asks about. */
export interface PermissionSubject {
  toolId?: string
  toolName: string
  title: string
  detail?: string
  input?: Record<string, unknown>
  questions?: ChatQuestion[]
  /** The program's own rules for an answer that holds for the rest of its session. */
  suggestions?: unknown[]
  plan?: string
  planFilePath?: string
}

interface EventFields {
  'session.init': {
    engine: ChatEngineId
    sessionId: string
    model?: string
    permissionMode?: string
    tools?: string[]
    cliVersion?: string
  }
  /** The manager adds all but the first two; a turn of the human has no source. */
  'turn.start': {
    turnId: string
    text: string
    attachments?: AttachmentRef[]
    source?: Exclude<TurnSource, 'human'>
    messageId?: string
  }
  'text.delta': { turnId: string; msgId: string; text: string }
  'text.final': { turnId: string; msgId: string; text: string }
  thinking: { turnId: string; msgId: string; text?: string; done: boolean; durationMs?: number }
  'tool.start': {
    turnId: string
    toolId: string
    name: string
    verb: string
    arg: string
    input?: Record<string, unknown>
  }
  'tool.output': { turnId: string; toolId: string; text: string }
  'tool.finish': {
    turnId: string
    toolId: string
    ok: boolean
    text?: string
    diffStat?: DiffStat
    durationMs?: number
  }
  'permission.request': { turnId: string; requestId: string; kind: PermissionKind } & PermissionSubject
  'permission.resolved': { requestId: string; decision: PermissionDecision; by: ResolvedBy }
  'plan.revision': { turnId: string; revision: number; text: string; planFilePath?: string }
  'turn.end': {
    turnId: string
    status: TurnEndStatus
    usage?: Partial<ChatUsage>
    text?: string
    /** In words for the user. */
    error?: string
    /** Why the program could not answer, when it is of a kind about which the user can do something. */
    failure?: ProgramFailure
    /** A request of the turn was refused because nobody answered it in time. */
    unanswered?: true
  }
  /** `fatal`: no program could be started for the chat. */
  error: { message: string; fatal?: boolean }
  status: { status: ChatStatus; detail?: string }
}

export type ChatEventType = keyof EventFields

/** An event before it is stamped with its chat and its time. */
export type ChatEventBody<Type extends ChatEventType = ChatEventType> = {
  [T in Type]: { type: T } & EventFields[T]
}[Type]

/** `ChatEvent` is any event, `ChatEvent<'turn.end'>` one of that type. Later events of a chat have a larger `ts`. */
export type ChatEvent<Type extends ChatEventType = ChatEventType> = {
  [T in Type]: { type: T; chatId: string; ts: number } & EventFields[T]
}[Type]
