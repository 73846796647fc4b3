import type { Subsystem } from '#main/subsystem'
import { listClaudeSessions } from './claude/project-sessions.ts'
import { claudeTranscriptSize, warmClaudeIndex } from './claude/transcript-index.ts'
import { agentHomes } from './homes.ts'

/** Reads the session files of the agent programs. */
export function createSessions() {
  return {
    requests: {
      'claude:sessions': (folder) => listClaudeSessions(folder),
      // 0 when the size cannot be read: the page then does not treat the session as long.
      'claude:transcriptSize': (sessionId, cwd) =>
        claudeTranscriptSize(sessionId, cwd, agentHomes().CLAUDE_CONFIG_DIR).catch(() => 0),
    },
    start: [{ name: 'session-index', after: ['window'], run: () => warmClaudeIndex() }],
  } satisfies Subsystem
}
