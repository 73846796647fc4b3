export * from './combo.ts'
export { forwardsToApp } from './forwarding.ts'
export { letterOf } from './letter.ts'
