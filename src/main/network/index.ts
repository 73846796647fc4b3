export { redactLoginTokens } from './accounts/login-token.ts'
export { createNetwork, type Network } from './subsystem.ts'
