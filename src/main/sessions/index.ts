export {
  type ClaudeLocation,
  claudeSessionExists,
  locateClaudeSession,
  resetClaudeSessionCache,
} from './claude/transcript-index.ts'
export { claudeUserWords } from './claude/user-words.ts'
export { repairCodexSessionProvider } from './codex/provider-repair.ts'
export {
  codexSessionIds,
  findCodexRollout,
} from './codex/rollouts.ts'
export { agentHomes } from './homes.ts'
export { opencodeHome } from './opencode/command.ts'
export { opencodeCliMajor, opencodeMajorSync } from './opencode/version.ts'
export * from './registry.ts'
export { readTailText } from './scan.ts'
export { createSessions } from './subsystem.ts'
export type * from './types.ts'
