export { redactLoginTokens } from './accounts/login-token.ts'
export { WITHOUT_CLOUDS, withoutVendor } from './accounts/other-sign-in.ts'
export { readClaudeOauth } from './accounts/sign-ins.ts'

export { createOstrelRequest } from './ostrel.ts'
export { isInReach, ownService } from './own-service.ts'
export type { RouterHooks, RouterLaunch } from './router.ts'

export { createNetwork, type Network } from './subsystem.ts'

export { type PlainAnswer, type PlainRequest, refusesCountry, requestBy, type Way } from './tunnels/request.ts'
export { anyLocalPort, proxyEnv } from './tunnels/tunnel.ts'
