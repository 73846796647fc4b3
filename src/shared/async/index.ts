export { withDeadline } from './deadline.ts'
export { type SerialQueue, serialQueue } from './serial-queue.ts'
