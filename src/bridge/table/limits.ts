import { bytes, flag } from '#shared/forms'
import type { Account } from '#shared/limits'
import type { UsageSummary } from '#shared/statistics'
import { list, optional } from '../arguments.ts'
import { event, request } from '../members.ts'

export const limits = {
  usageSummary: request('usage:summary', list({ force: optional(flag) })).answers<UsageSummary>(),
  /** Answers the picture's path. A download by the page would bring up the browser's own bubble. */
  usageSaveCard: request('usage:saveCard', list({ png: bytes })).answers<string>(),

  accountGet: request('account:get').answers<Account | null>(),
  accountRegister: request('account:register', list('email', 'password', 'agree')),
  accountPortal: request('account:portal'),
  accountLogin: request('account:login', list('email', 'password')),
  accountClear: request('account:clear'),

  routerView: request('router:view'),
  routerRefresh: request('router:refresh'),
  routerSetModel: request('router:setModel', list('id')),
  routerSetClaudeDefault: request('router:setClaudeDefault', list('on')),
  routerSetOpencode: request('router:setOpencode', list('on')),
  routerTopup: request('router:topup'),
  onRouterChanged: event('router:changed'),

  limitsGet: request('limits:get'),
  limitFallbackList: request('limits:fallbackList'),
  limitFallbackRefresh: request('limits:fallbackRefresh', list('paneId', 'id')),
  limitFallbackDismiss: request('limits:fallbackDismiss', list('paneId', 'id')),
  limitFallbackContinue: request('limits:fallbackContinue', list('paneId', 'id', 'candidateId')),
  limitFallbackWait: request('limits:fallbackWait', list('paneId', 'id')),
  limitFallbackCancelWait: request('limits:fallbackCancelWait', list('paneId', 'id')),
  limitFallbackCancelAuto: request('limits:fallbackCancelAuto', list('paneId', 'id')),
  onLimitFallbackChanged: event('limits:fallbackChanged'),
  onLimitsChanged: event('limits:changed'),
}
