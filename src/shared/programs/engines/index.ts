export { codexTransport } from './codex-transport.ts'
export type * from './engines.ts'
export { type InstallStep, installSentence } from './install.ts'
