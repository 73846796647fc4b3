export { createEvents, type Events, type Unsubscribe } from './events.ts'
