import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { hasColumns, openDatabase } from '../sqlite.ts'
import { type Env, opencodeHome } from './command.ts'

/** A program that ends locks its store for a moment. Its next start would begin a new conversation then. */
const BUSY_TIMEOUT_MS = 500

/**
 * Whether OpenCode 1.x would find the session: it ends at once when it is told to go on in another. The program itself
 * takes seconds to answer that, so its store is looked at.
 */
export function opencodeSessionExists(sessionId: string, env: Env): boolean {
  const file = join(opencodeHome(env), 'opencode.db')
  if (!existsSync(file)) return false
  try {
    const store = openDatabase(file, { readonly: true, busyMs: BUSY_TIMEOUT_MS })
    try {
      return (
        hasColumns(store, 'session', ['id']) &&
        store.prepare('SELECT 1 FROM session WHERE id = ?').get(sessionId) !== undefined
      )
    } finally {
      store.close()
    }
  } catch (error) {
    // It has the session most likely, and the program can wait longer for its store. Without it a new conversation would begin.
    console.warn('[opencode] хранилище бесед не прочитано:', error)
    return true
  }
}
