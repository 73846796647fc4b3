export { keepClaudeSessions } from './claude/kept-sessions.ts'
export { projectDir as claudeProjectDir, projectKey as claudeProjectKey } from './claude/project-key.ts'
export { savedClaudeJobs } from './claude/saved-jobs.ts'
export { claudeModelToKeep, ownClaudeModel, servedClaudeModel } from './claude/served-model.ts'
export { claudeSettingsFor, claudeSettingsIn } from './claude/settings.ts'
export { claudeRequest, queuedClaudePrompts } from './claude/transcript.ts'
export {
  type ClaudeLocation,
  claudeSessionExists,
  locateClaudeSession,
  resetClaudeSessionCache,
} from './claude/transcript-index.ts'
export { isClaudeRecord } from './claude/user-words.ts'
export { codexMayEnd, codexMayStart, codexTakesSessionsIn } from './codex/first-start.ts'
export { codexProfileOf } from './codex/moved-to.ts'
export { type CodexPrompt, recentCodexPrompts } from './codex/prompts.ts'
export { codexSessionProvider, modelProviderOf, repairCodexSessionProvider } from './codex/provider-repair.ts'
export {
  codexHome,
  codexSessionIds,
  codexThreadOf,
  findCodexRollout,
  locateCodexRollout,
} from './codex/rollouts.ts'
export { closeCodexSnapshots } from './codex/snapshots.ts'
export { type CodexTurnEvent, CodexTurnLog, isCodexHelper, recentCodexRollout } from './codex/turns.ts'
export { codexLeaves } from './codex/writer-locks.ts'
export { known, NO_TITLE } from './fields.ts'
export { opencodeHome, opencodeSettings } from './opencode/command.ts'
export { usersCommandEnv } from './opencode/command-env.ts'
export { opencodeConfigs, readOpencodeConfig, readOpencodeFile } from './opencode/config.ts'
export { prepareOpencodeStore } from './opencode/first-start.ts'
export { removeLeftLocks } from './opencode/left-locks.ts'
export { installOpencodePlugin } from './opencode/plugin.ts'
export { routeOpencodeRuns } from './opencode/program.ts'
export { NoAnswerInTime } from './opencode/run.ts'
export { opencodeSessionExists, opencodeSessionProvider } from './opencode/stored-session.ts'
export { cliVersion as opencodeCliVersion, opencodeCliMajor, opencodeMajorSync } from './opencode/version.ts'
export * from './registry.ts'
export { holdsRecords, readTailText } from './scan.ts'
export { openDatabase } from './sqlite.ts'
export { readJsonLines } from './stream/read-lines.ts'
export { encodeText } from './stream/write-lines.ts'
export { createSessions } from './subsystem.ts'
export type * from './types.ts'
