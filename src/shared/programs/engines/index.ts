export { codexTransport } from './codex-transport.ts'
export { compareVersions } from './compare-versions.ts'
export type * from './engines.ts'
export { type InstallStep, installSentence } from './install.ts'
