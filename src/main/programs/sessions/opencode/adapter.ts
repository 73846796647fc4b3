import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { NATIVE_SESSIONS } from '../caps.ts'
import { known } from '../fields.ts'
import type { SessionAdapter } from '../types.ts'
import { findOnPath, splitCmd } from './command.ts'
import { listOpencodeSessions } from './listing.ts'
import { checkedSessionId, envFor, findOpencode } from './program.ts'
import { cliVersion } from './version.ts'

const ERROR_CHARS = 200

export const opencodeAdapter: SessionAdapter = {
  caps: {
    provider: 'opencode',
    // A second import with the same ids appends to a session.
    ...NATIVE_SESSIONS,
    keepsToolCalls: false,
    keepsReasoning: false,
    // An import takes its project from the folder that it runs in.
    cwdSensitive: true,
    verifiedAgainst: 'opencode 1.18.18, 2.0.29',
  },
  /** The program decides, not its store, which an import creates. */
  async probe(ctx) {
    const env = envFor(ctx)
    const [program = 'opencode', ...leadWords] = splitCmd(ctx.cmd)
    const bin = findOnPath(ctx.cmd, env)
    if (!bin) return { available: false, note: `не найден в PATH: ${program}` }
    const { code, stderr, text } = await cliVersion(bin, leadWords, env, true)
    if (code !== 0) {
      return {
        available: false,
        note: `не запускается (${bin}): ${stderr.trim().slice(0, ERROR_CHARS) || `код ${code}`}`,
      }
    }
    const store = join(ctx.home, 'opencode.db')
    const note = existsSync(store) ? undefined : `стор ещё не создан (${store}) — бесед пока нет`
    return known({ available: true, version: text || undefined, note })
  },
  discover: listOpencodeSessions,
  read: async (...call) => (await import('./reader.ts')).readOpencodeSession(...call),
  write: async (request) => (await import('./writer.ts')).writeOpencodeSession(request),
  appends: async (ctx) => ((await findOpencode(ctx))?.major ?? 1) < 2,
  resumeSpec: (sessionId, { cmd }) => ({
    agent: 'custom',
    engineId: 'opencode',
    agentSessionId: sessionId,
    resume: false,
    customCommand: `${cmd.trim() || 'opencode'} --session "${checkedSessionId(sessionId)}"`,
  }),
  // A launch cannot wait for the program's answer, and does not need it.
  existsSync: () => false,
}
