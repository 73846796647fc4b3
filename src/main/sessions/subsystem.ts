import type { Subsystem } from '#main/subsystem'
import { listClaudeSessions } from './claude/project-sessions.ts'
import { claudeTranscriptSize, warmClaudeIndex } from './claude/transcript-index.ts'
import { agentHomes } from './homes.ts'

/** Reads the session files of the agent programs. */
export function createSessions() {
  return {
    requests: {
      'claude:sessions': (folder) => listClaudeSessions(folder),
      // A session that can't be measured is not known to be long.
      'claude:transcriptSize': (sessionId, cwd) =>
        claudeTranscriptSize(sessionId, cwd, agentHomes().CLAUDE_CONFIG_DIR).catch(() => 0),
    },
    start: [{ name: 'session-index', after: ['window'], run: () => warmClaudeIndex() }],
  } satisfies Subsystem
}
