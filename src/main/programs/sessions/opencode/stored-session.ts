import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { idOrNothing, objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import { hasColumns, openDatabase } from '../sqlite.ts'
import type { SessionStore } from '../types.ts'
import { type Env, opencodeHome } from './command.ts'

/** A program that ends locks its store for a moment. Its next start would begin a new conversation then. */
const BUSY_TIMEOUT_MS = 500

/** Each version has a table of its own. */
type Table = 'session' | 'session_v2'

/** The program itself takes seconds to answer, so its store is looked at. Nothing where that has no such session. */
function readSession(
  sessionId: string,
  column: 'id' | 'model' | 'directory',
  home: string,
  table: Table = 'session',
): unknown {
  const file = join(home, 'opencode.db')
  if (!existsSync(file)) return undefined
  const store = openDatabase(file, { readonly: true, busyMs: BUSY_TIMEOUT_MS })
  try {
    if (!hasColumns(store, table, ['id', column])) return undefined
    return store.prepare(`SELECT ${column} FROM ${table} WHERE id = ?`).pluck().get(sessionId)
  } finally {
    store.close()
  }
}

/** The folder in which the session was made, and in which both versions go on with it. */
export const opencodeFolderOf: SessionStore['folderOf'] = async (sessionId, home) =>
  idOrNothing(readSession(sessionId, 'directory', home)) ??
  idOrNothing(readSession(sessionId, 'directory', home, 'session_v2'))

/** Whether OpenCode 1.x would find the session: it ends at once when it is told to go on in another. */
export function opencodeSessionExists(sessionId: string, env: Env): boolean {
  try {
    return readSession(sessionId, 'id', opencodeHome(env)) !== undefined
  } catch (error) {
    // It has the session most likely, and the program can wait longer for its store. Without it a new conversation would begin.
    console.warn('[opencode] хранилище бесед не прочитано:', error)
    return true
  }
}

/** The provider of the session's last model; empty where that can't be told. */
export function opencodeSessionProvider(sessionId: string, env: Env): string {
  try {
    return textOrEmpty(
      objectOrEmpty(parsedOrNothing(textOrEmpty(readSession(sessionId, 'model', opencodeHome(env))))).providerID,
    )
  } catch (error) {
    console.warn('[opencode] модель беседы не прочитана:', error)
    return ''
  }
}
