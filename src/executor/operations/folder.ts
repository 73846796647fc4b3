import { randomUUID } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, realpathSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite, { type Database } from 'better-sqlite3'
import { PRIVATE_FOLDER } from '#shared/platform'
import { EXECUTOR_LOCK } from '#shared/team/executor'

const OPERATIONS = 'operations.sqlite'
const OWN_FILES = [
  EXECUTOR_LOCK,
  `${EXECUTOR_LOCK}-journal`,
  OPERATIONS,
  `${OPERATIONS}-wal`,
  `${OPERATIONS}-shm`,
  'endpoint.json',
] as const

const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false

/** The real path of the executor's folder. A link in it could make us write somebody else's files. */
export function ownFolder(path: string): string {
  mkdirSync(path, { recursive: true, mode: PRIVATE_FOLDER })
  if (isLink(path)) throw new Error('Каталог исполнителя не должен быть ссылкой')
  const folder = realpathSync(path)
  if (OWN_FILES.some((name) => isLink(join(folder, name)))) throw new Error('Файл исполнителя заменён ссылкой')
  return folder
}

/** Holds the folder for one executor. The lock ends with the process, however that ends. */
export function lockFolder(folder: string): Database {
  const owner = new Sqlite(join(folder, EXECUTOR_LOCK), { timeout: 0 })
  try {
    owner.pragma('journal_mode = DELETE')
    owner.exec('BEGIN EXCLUSIVE')
    return owner
  } catch {
    owner.close()
    throw new Error('У этого исполнителя уже есть активный владелец')
  }
}

/** Moves a damaged file out of the way, since no executor could start with it, and answers where it is kept. */
export function setDamagedAside(folder: string): string | undefined {
  const path = join(folder, OPERATIONS)
  if (!existsSync(path)) return undefined
  const database = new Sqlite(path, { timeout: 5000 })
  try {
    if (database.pragma('quick_check(1)', { simple: true }) === 'ok') return undefined
  } catch (error) {
    if (!(error instanceof Sqlite.SqliteError && /^SQLITE_(?:CORRUPT|NOTADB)/.test(error.code))) throw error
  } finally {
    database.close()
  }
  const kept = `${path}.corrupt-${randomUUID()}`
  renameSync(path, kept)
  for (const ending of ['-wal', '-shm']) rmSync(path + ending, { force: true })
  return kept
}

/** With `FULL`, what was committed is on the disk before the call returns. */
export function openOperations(folder: string, synchronous: 'FULL' | 'NORMAL'): Database {
  const database = new Sqlite(join(folder, OPERATIONS), { timeout: 5000 })
  database.pragma('journal_mode = WAL')
  database.pragma(`synchronous = ${synchronous}`)
  return database
}
