export { settledWithin, withDeadline } from './deadline.ts'
export { serialQueue, serialQueues } from './serial-queue.ts'
export { sharedRun } from './shared-run.ts'
