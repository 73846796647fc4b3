export { createRenewal, type Renewal } from './subsystem.ts'
