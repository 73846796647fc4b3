export { projectDir, projectKey } from './claude/project-key.ts'
export { type ClaudeSessionRow, listClaudeSessions } from './claude/project-sessions.ts'
export {
  type ClaudeLocation,
  claudeIndex,
  claudeSessionExists,
  claudeTranscriptSize,
  locateClaudeSession,
  resetClaudeSessionCache,
  warmClaudeIndex,
} from './claude/transcript-index.ts'
export { repairCodexProviderIndex, repairCodexSessionProvider, targetModelProvider } from './codex/provider-repair.ts'
export {
  codexCliVersionSync,
  codexHome,
  codexSessionExists,
  codexSessionIds,
  findCodexRollout,
} from './codex/rollouts.ts'
export { opencodeCliMajor, opencodeMajorSync } from './opencode/version.ts'
export * from './registry.ts'
export { readTailText } from './scan.ts'
export type * from './types.ts'
