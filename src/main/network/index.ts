export { redactLoginTokens } from './accounts/login-token.ts'
export { createNetwork, type Network } from './subsystem.ts'
export { connectBySystemProxy } from './system-proxy.ts'
