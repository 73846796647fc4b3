export { createLimitFallback, type LimitFallback } from './subsystem.ts'
