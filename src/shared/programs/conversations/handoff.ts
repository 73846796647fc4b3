import { messageOf } from '#shared/base'
import type { AdapterCaps, LaunchPatch, ProviderId } from '#shared/programs/sessions'
import type { ConversationLink, NativeSession } from './links.ts'

/** What a page may say of a hand-off, a copy or their plan. A command and a store come only from the panes. */
export interface PageHandoffRequest {
  /** may be empty when a pane is named: it is then that pane's */
  conversationId?: string
  to: ProviderId
  withoutHistory?: boolean
  /** The source leaves its conversation first, with the history that it has now. */
  asBranch?: boolean
  /** the pane that will run the target program */
  paneId?: string
  /** the source of a copy */
  fromPaneId?: string
  cwd?: string
  accountId?: string
  /** the session behind a listed row */
  native?: NativeSession
}

export type HandoffCode = 'unsupported' | 'no-source' | 'busy' | 'failed'

/** What a hand-off would carry and lose. When it is not `ok`, only `code` and `error` tell anything. */
export interface HandoffPlan {
  ok: boolean
  code?: HandoffCode
  error?: string
  /** The source's history has changed, so it can move only as a branch. */
  rewritten?: boolean
  conversationId: string
  title: string
  cwd: string
  from: NativeSession & { cliVersion?: string }
  to: Pick<AdapterCaps, 'provider' | 'level' | 'verifiedAgainst'>
  mode: AdapterCaps['level']
  messages: number
  bytes: number
  reasoningBlocks: number
  toolPairs: number
  openToolCalls: number
  truncated: boolean
  losses: string[]
  warnings: string[]
}

/** A warning of the result that no plan can have told before. */
export const REST_LEFT = 'сказанное во время переноса осталось в прежней программе: дописать его не удалось'

export interface HandoffResult {
  ok: boolean
  code?: HandoffCode
  error?: string
  conversationId: string
  /** the written session */
  provider?: ProviderId
  sessionId?: string
  path?: string
  patch?: LaunchPatch
  /** written */
  messages: number
  warnings: string[]
  link?: ConversationLink
  /** the branch that was split off in place of writing over anything */
  forkedTo?: string
}

/** The account on which a session ran last, when that was not the usual one. */
export const accountOfSession = ({ link, sessionId }: Pick<HandoffResult, 'link' | 'sessionId'>): string | undefined =>
  link?.links.find((entry) => entry.sessionId === sessionId)?.accountId

/** The answer of a sync or a repair. */
export interface SyncResult {
  ok: boolean
  /** absent after real work */
  code?: 'nothing' | 'unknown-conversation' | 'diverged' | 'failed'
  /** When `ok`: why single sessions were left out. */
  error?: string
  conversationId: string
  /** messages that were new to us */
  added: number
  delivered: (NativeSession & { written: number })[]
  warnings: string[]
  link?: ConversationLink
  forkedTo?: string
}

/** Only "write" with `done` equal to `total` ends an operation, also one that failed. "read" counts in no fixed unit. */
export interface BridgeProgress {
  conversationId: string
  done: number
  total: number
  phase: 'read' | 'write'
}

export const failedHandoff = (conversationId: string, code: HandoffCode, error: string): HandoffResult => ({
  ok: false,
  code,
  error,
  conversationId,
  messages: 0,
  warnings: [],
})

export const failedSync = (conversationId: string, code: SyncResult['code'], error: string): SyncResult => ({
  ok: false,
  code,
  error,
  conversationId,
  added: 0,
  delivered: [],
  warnings: [],
})

/** A plan that is not `ok` and knows nothing yet. */
export const emptyPlan = (conversationId: string, to: HandoffPlan['to']): HandoffPlan => ({
  ok: false,
  conversationId,
  title: '',
  cwd: '',
  from: { provider: 'generic', sessionId: '' },
  to,
  mode: to.level,
  messages: 0,
  bytes: 0,
  reasoningBlocks: 0,
  toolPairs: 0,
  openToolCalls: 0,
  truncated: false,
  losses: [],
  warnings: [],
})

export function sessionErrorText(error: unknown): string {
  const text = messageOf(error ?? '').trim()
  if (/\b(?:ENOSPC|EDQUOT)\b/.test(text)) return 'На диске нет места: освободите его и повторите перенос.'
  if (!/\bENOENT\b/.test(text)) return text || 'неизвестная ошибка'
  // A program makes its session's file only with the first message.
  return 'Файла этой сессии ещё нет: скажите агенту хотя бы одно сообщение и повторите перенос.'
}
