export { decodeValue, encodeValue } from './codec.ts'
export {
  EXTENSION_LIMITS,
  type ExtensionInvocation,
  type FromExtension,
  type ToExtension,
} from './extension/messages.ts'
export { EXTENSION_WORLD, extensionScripts, tellExtension } from './extension/scripts.ts'
export type { BridgeTransport, MainFrame, PageFrame, Question } from './frames.ts'
export type {
  CommandAnswer,
  CommandHandlers,
  CommandPayload,
  InPage,
  ListedPane,
  ListedWorkspace,
  PageCommand,
} from './page-commands.ts'
export { skipsAuxiliary, withForms } from './serving.ts'
export type { Broadcast, EventChannel, Handlers, Payload, Send, Yelto } from './types.ts'
