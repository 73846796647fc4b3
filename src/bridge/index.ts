export { decodeValue, encodeValue } from './codec.ts'
export type { BridgeTransport, MainFrame, PageFrame, Question } from './frames.ts'
export { skipsAuxiliary, withForms } from './serving.ts'
export type { Broadcast, EventChannel, Handlers, Payload, Send, Yelto } from './types.ts'
