export { createEvents, type EventSource, type Events, type Unsubscribe } from './events.ts'
