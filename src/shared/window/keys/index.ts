export * from './combo.ts'
export { forwardsToApp } from './forwarding.ts'
