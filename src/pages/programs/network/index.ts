export { AgentFailure } from './agent-failure.tsx'
export { accountsFor, defaultAccountId, useNetSnapshot } from './store.ts'
export { useSignIn } from './use-sign-in.tsx'
