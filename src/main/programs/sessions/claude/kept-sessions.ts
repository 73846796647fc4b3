import { stat, utimes } from 'node:fs/promises'
import { choosesClaudeCleanup, claudeHome } from '#main/base/platform'
import { mapLimit } from '../scan.ts'
import { projectsDir } from './project-key.ts'
import { claudeIndex, transcriptAt } from './transcript-index.ts'

const OPEN_FILES = 32
/** Leaves almost three weeks in which only Claude Code is used, or the machine sleeps. */
const SEEMS_AT_MOST_MS = 10 * 86_400_000

/**
 * Claude Code deletes the sessions of all projects into whose files nothing was written for a month, unless the user has
 * chosen another time. The files of wanted sessions never seem that old. They keep their order among each other.
 */
export async function keepClaudeSessions(isWanted: (sessionId: string) => boolean, home = claudeHome()): Promise<void> {
  if (await choosesClaudeCleanup(home)) return
  const { transcripts } = await claudeIndex(home)
  const wanted = [...transcripts].filter(([id]) => isWanted(id))
  const files = await mapLimit(wanted, OPEN_FILES, async ([id, key]) => {
    const path = transcriptAt(projectsDir(home), key, id)
    return { path, mtime: (await stat(path).catch(() => undefined))?.mtimeMs ?? Number.POSITIVE_INFINITY }
  })
  const oldest = Date.now() - SEEMS_AT_MOST_MS
  const old = files.filter(({ mtime }) => mtime < oldest).sort((one, other) => other.mtime - one.mtime)
  for (const [at, { path }] of old.entries()) {
    // All of them are older than the limit, so that the next run finds them together again.
    const time = new Date(oldest - 1 - at)
    await utimes(path, time, time).catch(() => {}) // deleted meanwhile
  }
}
