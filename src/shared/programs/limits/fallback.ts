import type { HandoffResult } from '#shared/programs/conversations'
import type { ProgramWith } from '#shared/programs/harness'
import type { LimitCandidateSpec, ProviderAvailability } from './availability.ts'

/** `session` is the short window, of five hours or a day; `org` the budget or the access of an organisation. */
export type LimitKind = 'session' | 'weekly' | 'credits' | 'org' | 'model' | 'unknown'

/** What an agent program says of a usage limit that stopped it. */
export interface LimitNotice {
  kind: LimitKind
  /** with kind "model": the model or family that is limited */
  model?: string
  resetsAt?: number
  /** the program's own words */
  text?: string
  /** A screen can be mistaken, so that nothing happens by itself for its sake alone. */
  source: 'screen' | 'hook' | 'rollout'
  /** a key that all reports of one limit share */
  key?: string
}

/** The programs whose limits are noticed. */
export type LimitedProgram = ProgramWith<'limitOffers'>

/** A place where a conversation that hit a limit can go on. */
export interface FallbackCandidate extends Pick<LimitCandidateSpec, 'kind' | 'provider' | 'accountId' | 'label'> {
  id: string
  status: 'checking' | 'ready' | 'blocked'
  availability?: ProviderAvailability
}

/** What the user of a pane at its limit is offered. */
export interface LimitFallbackOffer {
  id: string
  paneId: string
  from: LimitedProgram
  /** the program in which the conversation would go on */
  to: LimitCandidateSpec['provider']
  detectedAt: number
  status: 'checking' | 'ready' | 'blocked' | 'switching'
  limit: Omit<LimitNotice, 'key'>
  candidates: FallbackCandidate[]
  /** Once the user has taken over, an offer never acts by itself again. */
  mode: 'ask' | 'auto'
  /** "wait", or the id of a candidate; absent when nothing can be done */
  choice?: string
  availability?: ProviderAvailability
  /** when the countdown ends and the conversation moves */
  autoAt?: number
  /** when the pane goes on by itself */
  waitAt?: number
  error?: string
}

/** The pane goes on elsewhere. */
export interface LimitHandoffResult {
  ok: true
  /** The pane's program starts anew; else the user has to do it. */
  restarted: boolean
  handoff: HandoffResult
}

export interface Refusal {
  ok: false
  error: string
}
export type LimitContinueResult = LimitHandoffResult | Refusal
export type LimitWaitResult = { ok: true; at: number } | Refusal
