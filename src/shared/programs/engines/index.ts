export { codexTransport } from './codex-transport.ts'
export type * from './engines.ts'
