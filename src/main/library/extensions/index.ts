export type { Credential } from './manager/connections.ts'
export type { ExtensionManager } from './manager/manager.ts'
export { extensionOf, PROTOCOL_OF } from './manager/providers.ts'
export { createExtensions, type Extensions } from './subsystem.ts'
