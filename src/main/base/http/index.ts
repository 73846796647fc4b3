export { authorization, connectToProxy, dial, isUntrusted, networkReason } from './dial.ts'
export { downloadChecked } from './download.ts'
export { NAME_LENGTH, type ParsedText, parseProxyText } from './links/parse.ts'
export {
  factsOf,
  holdsSecret,
  type ParsedProxy,
  type ProxyServer,
  splitAddress,
  withoutBrackets,
} from './links/proxy.ts'
export { checkedAddress, fetchPinned, requestPinned } from './pinned-request.ts'
export { privateAddress } from './private-address.ts'
export { connectToService, fetchAsPrograms, fetchBySystemProxy, programsWay } from './service-requests.ts'
export { goesRound, namesProxy, systemWayOut } from './system-proxy.ts'
