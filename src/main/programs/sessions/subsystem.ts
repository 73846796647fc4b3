import { homedir } from 'node:os'
import { profileEnv, type SettingsInForce } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { providerCommands } from '#shared/programs/sessions'
import { projectsDir } from './claude/project-key.ts'
import { listClaudeSessions } from './claude/project-sessions.ts'
import { claudeTranscriptSize, warmClaudeIndex } from './claude/transcript-index.ts'
import { warmCodexSessionList } from './codex/heads.ts'
import { codexSessionsDir } from './codex/rollouts.ts'
import { sessionRegistry } from './registry.ts'
import { sweepDrafts } from './stream/write-lines.ts'

/** By then the restored panes have started. */
const WARM_CODEX_MS = 20_000

/** Reads the session files of the agent programs. */
export function createSessions({ settings }: { settings: SettingsInForce }) {
  /** Where nobody writes again, the half-written file of a killed run would stay for good. */
  async function sweep() {
    for (const store of [projectsDir(), codexSessionsDir()]) await sweepDrafts(store, true).catch(() => {}) // the user may not have the program
  }
  return {
    requests: {
      'claude:sessions': (folder) => listClaudeSessions(folder),
      // 0 when the size cannot be read: the page then does not treat the session as long.
      'claude:transcriptSize': (sessionId, cwd) => claudeTranscriptSize(sessionId, cwd).catch(() => 0),
      'session:providers': () =>
        sessionRegistry.probeProviders({
          cwd: homedir(),
          env: profileEnv(),
          cmds: providerCommands(settings.current()),
        }),
    },
    start: [
      { name: 'session-index', after: ['window'], run: () => warmClaudeIndex() },
      { name: 'codex-sessions', after: ['window'], run: () => setTimeout(warmCodexSessionList, WARM_CODEX_MS).unref() },
    ],
    upkeep: [{ name: 'session-drafts', run: sweep }],
  } satisfies Subsystem
}
