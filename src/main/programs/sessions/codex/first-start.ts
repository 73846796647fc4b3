import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { openDatabase } from '../sqlite.ts'
import { codexHome } from './rollouts.ts'

type Env = Readonly<Record<string, string | undefined>>

const STATE_DATABASE = /^state_\d+\.sqlite$/
const BUSY_TIMEOUT_MS = 100
/** So long every Codex takes the mark of one that was killed for the work of one that runs. */
const MARK_S = 900
const LOOK_AGAIN_MS = 1000

function isMarked(path: string): boolean {
  try {
    const db = openDatabase(path, { readonly: true, busyMs: BUSY_TIMEOUT_MS })
    try {
      const since = Math.floor(Date.now() / 1000) - MARK_S
      const marks = db.prepare("SELECT 1 FROM backfill_state WHERE status = 'running' AND updated_at > ?")
      return marks.get(since) !== undefined
    } finally {
      db.close()
    }
  } catch {
    return false // a version without the mark, or one that has only begun
  }
}

/**
 * At the first start of a new version, Codex takes all earlier sessions into its database, which may last minutes. If it is
 * killed meanwhile, no Codex starts for a quarter of an hour. Left alone, it ends with its input.
 */
export function codexTakesSessionsIn(env?: Env): boolean {
  const home = codexHome(env)
  try {
    return readdirSync(home).some((name) => STATE_DATABASE.test(name) && isMarked(join(home, name)))
  } catch {
    return false // it was never started
  }
}

/** Resolves as soon as Codex can be killed without harm. */
export async function codexMayEnd(env?: Env): Promise<void> {
  while (codexTakesSessionsIn(env)) await pause(LOOK_AGAIN_MS, undefined, { ref: false })
}
