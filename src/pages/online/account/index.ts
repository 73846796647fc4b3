export { SignInHint } from './sign-in-hint.ts'
export { openAccount } from './store.ts'
export { useAccountInfo } from './use-account-info.ts'
