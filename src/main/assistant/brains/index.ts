export type { BrainAnswer } from './answer.ts'
export { type BrainSpec, ClaudeBrain, specKey } from './claude-brain.ts'
export { type CodexTurn, codexTurn } from './codex-turn.ts'
