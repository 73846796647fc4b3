import { fields, flag, onlyTexts, pathText, text, textOnly } from '#shared/base'
import {
  type BridgeProgress,
  type ConversationLink,
  safeConversationId as conversationId,
  type HandoffPlan,
  type HandoffResult,
  type LabelPatch,
  type PageHandoffRequest,
  type SessionList,
  type SyncResult,
} from '#shared/programs/conversations'
import type { DetectedEngine } from '#shared/programs/engines'
import type { ProviderProbe } from '#shared/programs/sessions'
import { list, missingAs, optional, passedOn } from '../arguments.ts'
import { event, message, request } from '../members.ts'

const listOptions = fields<{ background?: boolean; extraRoots?: string[] }>({ background: flag, extraRoots: onlyTexts })
const listRequest = list({ root: pathText }, { all: missingAs(false, flag) }, { options: missingAs({}, listOptions) })
const handoffRequest = list({ req: passedOn<PageHandoffRequest>() })
const labelPatch = fields<LabelPatch>({
  title: textOnly,
  pinned: (value) => (typeof value === 'boolean' ? value : undefined),
})
const detectOptions = fields<{ force?: boolean }>({ force: flag })

export const conversations = {
  sessionProviders: request('session:providers').answers<ProviderProbe[]>(),
  sessionList: request('session:list', listRequest).answers<SessionList>(),
  /** What the newest `sessionList` answered, if it was asked for the same. */
  sessionLastList: request('session:lastList', listRequest).answers<SessionList | null>(),
  sessionLinks: request('session:links', list({ conversationId })).answers<ConversationLink | null>(),
  sessionPlan: request('session:plan', handoffRequest).answers<HandoffPlan>(),
  sessionHandoff: request('session:handoff', handoffRequest).answers<HandoffResult>(),
  sessionTransfer: request('session:transfer', handoffRequest).answers<HandoffResult>(),
  sessionSync: request('session:sync', list({ conversationId })).answers<SyncResult>(),
  sessionRepair: request('session:repair', list({ conversationId })).answers<SyncResult>(),
  sessionLabel: request('session:label', list({ conversationId: text }, { patch: labelPatch })).answers<boolean>(),
  sessionForget: message('session:forget', list({ conversationId })),
  /** Null: every list and link must be read again. */
  onSessionChanged: event('session:changed').carries<ConversationLink | null>(),
  onSessionProgress: event('session:progress').carries<BridgeProgress>(),

  enginesDetect: request('engines:detect', list({ options: optional(detectOptions) })).answers<DetectedEngine[]>(),
}
