export * from './types.ts'
export { createCorrector, voiceHints } from './vocabulary.ts'
