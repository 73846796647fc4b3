import type { AccountProvider } from '#shared/programs/network'
import type { LimitItem } from './limits.ts'

/**
 * - `available-unverified`: signed in, but what is left cannot be learnt now.
 * - `available-paid`: the work goes on, at a cost.
 * - `exhausted`: nothing is left there either.
 */
export type AvailabilityStatus =
  | 'available'
  | 'available-unverified'
  | 'available-paid'
  | 'exhausted'
  | 'login-required'
  | 'subscription-required'
  | 'unknown'

/** Whether one account of an agent program can work now. */
export interface ProviderAvailability {
  provider: AccountProvider
  status: AvailabilityStatus
  /** for the user */
  message: string
  checkedAt: number
  /** the windows that were judged */
  limits: LimitItem[]
  plan?: string
  /** when a used-up window resets, or the check may be repeated */
  retryAt?: number
}

/** An account, and the model that it is to serve. */
export interface AccountUse {
  provider: AccountProvider
  /** absent for the program's main account */
  accountId?: string
  /** a model or its family; without one, whatever the program takes by itself */
  model?: string
}

/** One way for a pane that hit a limit to go on. */
export interface LimitCandidateSpec extends AccountUse {
  label: string
  /** another model in the same conversation, another account of the same program, or the other program */
  kind: 'model' | 'account' | 'provider'
  /** with kind "model"; empty for the program's default */
  model?: string
}
