import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { idOrNothing, recordsOfLines } from '#shared/base'
import { NATIVE_SESSIONS } from '../caps.ts'
import { known } from '../fields.ts'
import { firstOf, newestFile, readRange } from '../scan.ts'
import type { SessionAdapter } from '../types.ts'
import { HEAD_BYTES_MAX, listClaudeEntries, locateTranscript, transcriptsIn } from './listing.ts'
import { projectKey, projectsDir } from './project-key.ts'
import { claudeSessionExists } from './transcript-index.ts'

/** The version that wrote the project's newest transcript: asking the program itself would take too long. */
async function recordedVersion(folder: string): Promise<string | undefined> {
  const newest = await newestFile(await transcriptsIn(folder))
  const head = newest ? await readRange(newest, 0, HEAD_BYTES_MAX).catch(() => '') : ''
  return recordsOfLines(head)
    .map(({ version }) => idOrNothing(version))
    .find(Boolean)
}

export const claudeAdapter: SessionAdapter = {
  caps: {
    provider: 'claude',
    ...NATIVE_SESSIONS,
    keepsToolCalls: true,
    keepsReasoning: true,
    cwdSensitive: false,
    verifiedAgainst: 'claude 2.1.233',
  },
  async probe({ home, cwd }) {
    if (!existsSync(home)) return { available: false, note: `нет каталога ${home}` }
    if (!existsSync(projectsDir(home))) return { available: true, note: 'сессий ещё нет' }
    return known({ available: true, version: await recordedVersion(join(projectsDir(home), projectKey(cwd || '.'))) })
  },
  discover: async ({ home, cwd }, { all, limit } = {}) => firstOf(await listClaudeEntries(home, { cwd, all }), limit),
  locate: (sessionId, { home, cwd }) => locateTranscript(home, cwd, sessionId),
  read: async (...call) => (await import('./reader.ts')).readTranscript(...call),
  write: async (request) => (await import('./writer.ts')).writeTranscript(request),
  resumeSpec: (agentSessionId) => ({ agent: 'claude', agentSessionId, resume: true }),
  existsSync: (sessionId, { home, cwd }) => claudeSessionExists(cwd, sessionId, home),
}
