export { createExtensionSessions, type ExtensionSessions } from './subsystem.ts'
