import { bytes, flag, idOrNothing, text } from '#shared/base'
import type { RouterOpencodeChange, RouterTopup, RouterView } from '#shared/online/router'
import type { UsageSummary } from '#shared/online/statistics'
import type {
  Account,
  AccountAnswer,
  AccountService,
  LimitContinueResult,
  LimitFallbackOffer,
  LimitsSnapshot,
  LimitWaitResult,
} from '#shared/programs/limits'
import { list, optional } from '../arguments.ts'
import { event, request } from '../members.ts'

/** The pane, and the offer that stands in it. */
const offer = [{ paneId: text }, { id: text }] as const

export const limits = {
  usageSummary: request('usage:summary', list({ force: optional(flag) })).answers<UsageSummary>(),
  /** Answers the picture's path. A download by the page would bring up the browser's own bubble. */
  usageSaveCard: request('usage:saveCard', list({ png: bytes })).answers<string>(),

  accountService: request('account:service').answers<AccountService>(),
  accountGet: request('account:get').answers<AccountAnswer>(),
  accountRegister: request(
    'account:register',
    list({ email: text }, { password: text }, { agree: flag }),
  ).answers<Account>(),
  accountPortal: request('account:portal').answers<void>(),
  accountLogin: request('account:login', list({ email: text }, { password: text })).answers<Account>(),
  accountClear: request('account:clear').answers<void>(),

  routerView: request('router:view').answers<RouterView>(),
  routerRefresh: request('router:refresh').answers<RouterView>(),
  routerSetModel: request('router:setModel', list({ id: text })).answers<RouterView>(),
  routerSetClaudeDefault: request('router:setClaudeDefault', list({ on: flag })).answers<RouterView>(),
  routerSetOpencode: request('router:setOpencode', list({ on: flag })).answers<RouterOpencodeChange>(),
  routerTopup: request('router:topup').answers<RouterTopup>(),
  onRouterChanged: event('router:changed').carries<RouterView>(),

  limitsGet: request('limits:get', list({ all: optional(flag) })).answers<LimitsSnapshot>(),
  limitFallbackList: request('limits:fallbackList').answers<LimitFallbackOffer[]>(),
  limitFallbackRefresh: request('limits:fallbackRefresh', list(...offer)).answers<void>(),
  limitFallbackDismiss: request('limits:fallbackDismiss', list(...offer)).answers<void>(),
  limitFallbackContinue: request(
    'limits:fallbackContinue',
    list(...offer, { candidateId: optional(idOrNothing) }),
  ).answers<LimitContinueResult>(),
  limitFallbackWait: request('limits:fallbackWait', list(...offer)).answers<LimitWaitResult>(),
  limitFallbackCancelWait: request('limits:fallbackCancelWait', list(...offer)).answers<void>(),
  limitFallbackCancelAuto: request('limits:fallbackCancelAuto', list(...offer)).answers<void>(),
  onLimitFallbackChanged: event('limits:fallbackChanged').carries<LimitFallbackOffer[]>(),
  onLimitsChanged: event('limits:changed').carries<LimitsSnapshot>(),
}
