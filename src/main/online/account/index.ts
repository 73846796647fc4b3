export type { CommunityPass } from './account.ts'
export { type AccountService, createAccount } from './subsystem.ts'
export { fetchJson } from './web-api.ts'
