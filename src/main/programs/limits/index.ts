export { isSameReset, type ServedUse } from './availability/refusals.ts'
export { createLimits, type Limits } from './subsystem.ts'
export { readTail, tailOf } from './tail.ts'
