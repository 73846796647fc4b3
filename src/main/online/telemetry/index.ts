export { createTelemetry } from './subsystem.ts'
