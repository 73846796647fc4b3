import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import { hasColumns, openDatabase } from '../sqlite.ts'
import { type Env, opencodeHome } from './command.ts'

/** A program that ends locks its store for a moment. Its next start would begin a new conversation then. */
const BUSY_TIMEOUT_MS = 500

/** The program itself takes seconds to answer, so its store is looked at. Nothing where that has no such session. */
function readSession(sessionId: string, column: 'id' | 'model', env: Env): unknown {
  const file = join(opencodeHome(env), 'opencode.db')
  if (!existsSync(file)) return undefined
  const store = openDatabase(file, { readonly: true, busyMs: BUSY_TIMEOUT_MS })
  try {
    if (!hasColumns(store, 'session', ['id', column])) return undefined
    return store.prepare(`SELECT ${column} FROM session WHERE id = ?`).pluck().get(sessionId)
  } finally {
    store.close()
  }
}

/** Whether OpenCode 1.x would find the session: it ends at once when it is told to go on in another. */
export function opencodeSessionExists(sessionId: string, env: Env): boolean {
  try {
    return readSession(sessionId, 'id', env) !== undefined
  } catch (error) {
    // It has the session most likely, and the program can wait longer for its store. Without it a new conversation would begin.
    console.warn('[opencode] хранилище бесед не прочитано:', error)
    return true
  }
}

/** The provider of the session's last model; empty where that can't be told. */
export function opencodeSessionProvider(sessionId: string, env: Env): string {
  try {
    return textOrEmpty(objectOrEmpty(parsedOrNothing(textOrEmpty(readSession(sessionId, 'model', env)))).providerID)
  } catch (error) {
    console.warn('[opencode] модель беседы не прочитана:', error)
    return ''
  }
}
