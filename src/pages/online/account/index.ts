export { openAccount } from './store.ts'
export { useAccountInfo } from './use-account-info.ts'
