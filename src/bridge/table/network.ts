import { fields, idOrNothing, oneOf, type Result, text, textOnly, unlessFalse } from '#shared/base'
import { programsWith } from '#shared/programs/harness'
import {
  type AccountPatch,
  type AddedProxies,
  NET_MODES,
  type NetPolicy,
  type NetSnapshot,
  type OstrelView,
  type ProxyPreview,
  type RouteCheck,
  type Tunnel,
} from '#shared/programs/network'
import { absentAs, list, optional } from '../arguments.ts'
import { event, request } from '../members.ts'

const id = text
const flagOnly = oneOf([true, false], undefined)

const policyPatch = fields<Partial<NetPolicy>>({
  mode: oneOf(NET_MODES, undefined),
  defaultProxyId: textOnly,
  requireVpn: flagOnly,
  claudeAccountId: textOnly,
})
const accountPatch = fields<AccountPatch>({ name: textOnly, proxyId: textOnly, strict: flagOnly })
const provider = oneOf(programsWith('accounts'), 'claude')

export const network = {
  netSnapshot: request('net:snapshot').answers<NetSnapshot>(),
  onNetChanged: event('net:changed').carries<NetSnapshot>(),
  /** Starts the agents anew that `behind` names. */
  panesRenew: request('panes:renew').answers<number>(),
  netPreview: request('net:preview', list({ text })).answers<ProxyPreview[]>(),
  netAddProxies: request('net:addProxies', list({ text }, { name: optional(textOnly) })).answers<AddedProxies>(),
  netRenameProxy: request('net:renameProxy', list({ id }, { name: text })).answers<boolean>(),
  netRemoveProxy: request('net:removeProxy', list({ id })).answers<boolean>(),
  netRevealProxy: request('net:revealProxy', list({ id })).answers<string | null>(),
  netTestProxy: request('net:testProxy', list({ id }, { geo: absentAs(true, unlessFalse) })).answers<Tunnel | null>(),
  netSetPolicy: request('net:setPolicy', list({ patch: policyPatch })).answers<NetPolicy>(),
  netCheck: request('net:check', list({ proxyId: optional(idOrNothing) })).answers<RouteCheck>(),
  netAddAccount: request('net:addAccount', list({ provider }, { name: text })).answers<string>(),
  netUpdateAccount: request('net:updateAccount', list({ id }, { patch: accountPatch })).answers<boolean>(),
  netRemoveAccount: request('net:removeAccount', list({ id })).answers<boolean>(),
  netSetAccountToken: request('net:setAccountToken', list({ id }, { token: text })).answers<Result<object>>(),
  netLoginCommand: request('net:loginCommand', list({ id })).answers<{ command: string; title: string } | null>(),
  /** The program's own account, in the browser. Answers when the user has finished there. */
  programSignIn: request('program:signIn', list({ provider })).answers<Result<object>>(),
  /** The login page of the login under way, for a user whose browser has not opened; nothing when the program names none. */
  programSignInLink: request('program:signInLink', list({ provider })).answers<string | undefined>(),
  /** What that page shows to somebody who has opened it himself. */
  programSignInCode: request('program:signInCode', list({ provider }, { code: text })).answers<void>(),
  programStopSignIn: request('program:stopSignIn', list({ provider })).answers<void>(),
  netEngineInstall: request('net:engineInstall').answers<Result<object>>(),
  netEngineRemove: request('net:engineRemove').answers<Result<object>>(),
  onNetEngineProgress: event('net:engineProgress').carries<number>(),

  ostrelSnapshot: request('ostrel:snapshot').answers<OstrelView>(),
  ostrelOrders: request('ostrel:orders').answers<never>(),
  ostrelConnect: request('ostrel:connect', list({ orderId: text }, { mode: text })).answers<never>(),
  ostrelCheck: request('ostrel:check').answers<OstrelView>(),
  ostrelDisable: request('ostrel:disable').answers<OstrelView>(),
}
