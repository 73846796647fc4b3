// Databases of SQLite and DuckDB in a project: the records of whoever runs it, and no source. Without the files beside it a
// database lacks its latest records, and with those of another one it is damaged. Git takes each file for itself.

import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { firstBytesOf } from '#shared/platform'

/** What each database of SQLite begins with. */
export const DATABASE_HEAD = 'SQLite format 3\0'
/** By these names a database has its latest records beside it: the last one is DuckDB's. */
export const RECORDS: readonly string[] = ['-wal', '-shm', '.wal']
/** A journal, in contrast, takes records back: it belongs only to the file beside which it lies. */
export const BESIDE_DATABASE: readonly string[] = [...RECORDS, '-journal']

const NAME = /\.(?:(?:d|duck)?db|sqlite|session)[^/.]*$/i
/** There an application has what it brings along, and its tests what they read. */
const SOURCES = /(?:^|\/)(?:assets?|res(?:ources?)?|static|public|fixtures|tests?|testdata|samples|examples?)\//i

/** The database to which a file beside it belongs; any other path itself. */
export function databaseOf(path: string): string {
  const database = path.replace(/(?:-(?:wal|shm|journal)|\.wal)$/, '')
  return NAME.test(database) ? database : path
}

/** A database in which somebody's records are, or a file beside one. */
export async function isOfDatabase(dir: string, path: string): Promise<boolean> {
  if (databaseOf(path) !== path) return true
  if (!NAME.test(path) || SOURCES.test(path)) return false
  const file = join(dir, path)
  if (!(await lstat(file).catch(() => undefined))?.isFile()) return false
  const bytes = await firstBytesOf(file, DATABASE_HEAD.length).catch(() => undefined)
  const head = bytes?.toString('latin1') ?? ''
  // DuckDB begins with a checksum of eight bytes.
  return head === DATABASE_HEAD || head.startsWith('DUCK', 8)
}
