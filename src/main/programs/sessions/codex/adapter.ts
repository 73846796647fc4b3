import { platform } from '#shared/platform'
import { NATIVE_SESSIONS } from '../caps.ts'
import { firstOf } from '../scan.ts'
import type { SessionAdapter } from '../types.ts'
import { CODEX_VERIFIED_VERSION } from './format.ts'
import { listCodexSessions } from './listing.ts'
import { codexCliVersion, findCodexRollout, rolloutOf } from './rollouts.ts'

function programOf(cmd: string): string {
  const [, quoted, plain] = /^(?:"([^"]*)|(\S+))/.exec(cmd.trim()) ?? []
  return quoted || plain || 'codex'
}

export const codexAdapter: SessionAdapter = {
  caps: {
    provider: 'codex',
    ...NATIVE_SESSIONS,
    // Calls stay calls only when the user has asked for that.
    keepsToolCalls: false,
    keepsReasoning: false,
    cwdSensitive: false,
    verifiedAgainst: `codex-cli ${CODEX_VERIFIED_VERSION}`,
  },
  async probe({ home, cmd }) {
    const program = programOf(cmd)
    const version = await codexCliVersion(home)
    if (platform.findExecutable(program, process.env)) return { available: true, version }
    return { available: false, version, note: `не нашёл «${program}» в PATH — перенос в Codex недоступен` }
  },
  discover: async ({ home, cwd }, { all, limit } = {}) =>
    firstOf(await listCodexSessions(home, all ? undefined : cwd), limit),
  locate: (sessionId, { home }) => rolloutOf(home, sessionId),
  read: async (...call) => (await import('./reader.ts')).readRollout(...call),
  write: async (request) => (await import('./writer.ts')).writeRollout(request),
  resumeSpec: (agentSessionId) => ({ agent: 'codex', agentSessionId, resume: true }),
  existsSync: (sessionId, { home }) => findCodexRollout(sessionId, home) !== undefined,
}
