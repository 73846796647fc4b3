import { createRequire } from 'node:module'
import type Database from 'better-sqlite3'

/** An open SQLite database of another program, with its real locks; every operation ends before it returns. */
export type SqliteDatabase = Database.Database

const require = createRequire(import.meta.url)

/** `busyMs`: how long a lock of the other program is waited for. SQLite is loaded at the first call. */
export function openDatabase(path: string, { readonly = false, busyMs = 0 } = {}): SqliteDatabase {
  const Sqlite = require('better-sqlite3') as typeof Database
  return new Sqlite(path, { readonly, fileMustExist: true, timeout: busyMs })
}

export const hasColumns = (db: SqliteDatabase, table: string, columns: readonly string[]): boolean => {
  const names = db.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table)
  return columns.every((column) => names.includes(column))
}
