import type { NetSnapshot } from '#shared/network'
import { absentAs, list, untyped } from '../arguments.ts'
import { event, request } from '../members.ts'

export const network = {
  netSnapshot: request('net:snapshot').answers<NetSnapshot>(),
  onNetChanged: event('net:changed').carries<NetSnapshot>(),
  netPreview: request('net:preview', list('text')),
  netAddProxies: request('net:addProxies', list('text', 'name')),
  netRenameProxy: request('net:renameProxy', list('id', 'name')),
  netRemoveProxy: request('net:removeProxy', list('id')),
  netRevealProxy: request('net:revealProxy', list('id')),
  netTestProxy: request('net:testProxy', list('id', { geo: absentAs(true, untyped) })),
  netSetPolicy: request('net:setPolicy', list('patch')),
  netCheck: request('net:check', list('proxyId')),
  netAddAccount: request('net:addAccount', list('provider', 'name')),
  netUpdateAccount: request('net:updateAccount', list('id', 'patch')),
  netRemoveAccount: request('net:removeAccount', list('id')),
  netSetAccountToken: request('net:setAccountToken', list('id', 'token')),
  netLoginCommand: request('net:loginCommand', list('id')),
  netEngineInstall: request('net:engineInstall'),
  netEngineRemove: request('net:engineRemove'),
  onNetEngineProgress: event('net:engineProgress'),

  ostrelSnapshot: request('ostrel:snapshot'),
  ostrelOrders: request('ostrel:orders'),
  ostrelConnect: request('ostrel:connect', list('orderId', 'mode')),
  ostrelCheck: request('ostrel:check'),
  ostrelDisable: request('ostrel:disable'),
}
