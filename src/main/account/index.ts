export { type AccountService, createAccount } from './subsystem.ts'
